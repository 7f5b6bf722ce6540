// Every function of the crypto library that anyone here calls is defined in this file, as a jump
// through a slot. So our code and asio's TLS headers are written and compiled as usual, while the
// linker finds nothing to record: the crypto library is looked for when the first call comes.
//
// The functions bear the crypto library's own names, but are hidden: nothing outside this library,
// least of all the crypto library itself, can bind to them. Hosts reach them as ostrel_NAME, by way
// of tarvex/ostrel.h.

#if defined(__x86_64__)

// Each slot holds the function's address, and zero until it is bound. The first call leaves the
// slot's address in r11, which no calling convention uses for arguments, and goes to
// TarvexCryptoFirstCall.
#define JUMP(name)                            \
   ".pushsection .text\n"                     \
   ".balign 16\n"                             \
   ".type " name ", @function\n" name         \
   ":\n"                                      \
   "  mov 1f(%rip), %r11\n"                   \
   "  test %r11, %r11\n"                      \
   "  jz 2f\n"                                \
   "  jmp *%r11\n"                            \
   "2: lea 1f(%rip), %r11\n"                  \
   "  jmp TarvexCryptoFirstCall\n"            \
   ".size " name ", . - " name                \
   "\n"                                       \
   ".popsection\n"                            \
   ".pushsection .data.crypto_slots,\"aw\"\n" \
   "1: .quad 0\n"                             \
   ".popsection\n"

// Binds, then does the interrupted call with all its arguments: those in the general registers, the
// vector registers and, for variable lists, their count in rax. The stack is left as it was.
asm(".pushsection .text\n"
    ".globl TarvexCryptoFirstCall\n"
    ".hidden TarvexCryptoFirstCall\n"
    ".type TarvexCryptoFirstCall, @function\n"
    "TarvexCryptoFirstCall:\n"
    "  .cfi_startproc\n"
    "  push %rbp\n"
    "  .cfi_def_cfa_offset 16\n"
    "  .cfi_offset %rbp, -16\n"
    "  mov %rsp, %rbp\n"
    "  .cfi_def_cfa_register %rbp\n"
    "  sub $192, %rsp\n"
    "  mov %rdi, (%rsp)\n"
    "  mov %rsi, 8(%rsp)\n"
    "  mov %rdx, 16(%rsp)\n"
    "  mov %rcx, 24(%rsp)\n"
    "  mov %r8, 32(%rsp)\n"
    "  mov %r9, 40(%rsp)\n"
    "  mov %rax, 48(%rsp)\n"
    "  movaps %xmm0, 64(%rsp)\n"
    "  movaps %xmm1, 80(%rsp)\n"
    "  movaps %xmm2, 96(%rsp)\n"
    "  movaps %xmm3, 112(%rsp)\n"
    "  movaps %xmm4, 128(%rsp)\n"
    "  movaps %xmm5, 144(%rsp)\n"
    "  movaps %xmm6, 160(%rsp)\n"
    "  movaps %xmm7, 176(%rsp)\n"
    "  mov %r11, %rdi\n"
    "  call TarvexCryptoBindSlot\n"
    "  mov %rax, %r11\n"
    "  mov (%rsp), %rdi\n"
    "  mov 8(%rsp), %rsi\n"
    "  mov 16(%rsp), %rdx\n"
    "  mov 24(%rsp), %rcx\n"
    "  mov 32(%rsp), %r8\n"
    "  mov 40(%rsp), %r9\n"
    "  mov 48(%rsp), %rax\n"
    "  movaps 64(%rsp), %xmm0\n"
    "  movaps 80(%rsp), %xmm1\n"
    "  movaps 96(%rsp), %xmm2\n"
    "  movaps 112(%rsp), %xmm3\n"
    "  movaps 128(%rsp), %xmm4\n"
    "  movaps 144(%rsp), %xmm5\n"
    "  movaps 160(%rsp), %xmm6\n"
    "  movaps 176(%rsp), %xmm7\n"
    "  leave\n"
    "  .cfi_def_cfa %rsp, 8\n"
    "  jmp *%r11\n"
    "  .cfi_endproc\n"
    ".size TarvexCryptoFirstCall, . - TarvexCryptoFirstCall\n"
    ".popsection\n");

#elif defined(__aarch64__)

// As above; the slot's address travels in x16, which is free between caller and callee.
#define JUMP(name)                            \
   ".pushsection .text\n"                     \
   ".balign 16\n"                             \
   ".type " name ", %function\n" name         \
   ":\n"                                      \
   "  adrp x16, 1f\n"                         \
   "  add x16, x16, :lo12:1f\n"               \
   "  ldr x17, [x16]\n"                       \
   "  cbz x17, TarvexCryptoFirstCall\n"       \
   "  br x17\n"                               \
   ".size " name ", . - " name                \
   "\n"                                       \
   ".popsection\n"                            \
   ".pushsection .data.crypto_slots,\"aw\"\n" \
   "1: .quad 0\n"                             \
   ".popsection\n"

asm(".pushsection .text\n"
    ".globl TarvexCryptoFirstCall\n"
    ".hidden TarvexCryptoFirstCall\n"
    ".type TarvexCryptoFirstCall, %function\n"
    "TarvexCryptoFirstCall:\n"
    "  .cfi_startproc\n"
    "  stp x29, x30, [sp, #-224]!\n"
    "  .cfi_def_cfa_offset 224\n"
    "  .cfi_offset x29, -224\n"
    "  .cfi_offset x30, -216\n"
    "  mov x29, sp\n"
    "  stp x0, x1, [sp, #16]\n"
    "  stp x2, x3, [sp, #32]\n"
    "  stp x4, x5, [sp, #48]\n"
    "  stp x6, x7, [sp, #64]\n"
    "  str x8, [sp, #80]\n"
    "  stp q0, q1, [sp, #96]\n"
    "  stp q2, q3, [sp, #128]\n"
    "  stp q4, q5, [sp, #160]\n"
    "  stp q6, q7, [sp, #192]\n"
    "  mov x0, x16\n"
    "  bl TarvexCryptoBindSlot\n"
    "  mov x17, x0\n"
    "  ldp x0, x1, [sp, #16]\n"
    "  ldp x2, x3, [sp, #32]\n"
    "  ldp x4, x5, [sp, #48]\n"
    "  ldp x6, x7, [sp, #64]\n"
    "  ldr x8, [sp, #80]\n"
    "  ldp q0, q1, [sp, #96]\n"
    "  ldp q2, q3, [sp, #128]\n"
    "  ldp q4, q5, [sp, #160]\n"
    "  ldp q6, q7, [sp, #192]\n"
    "  ldp x29, x30, [sp], #224\n"
    "  .cfi_def_cfa_offset 0\n"
    "  br x17\n"
    "  .cfi_endproc\n"
    ".size TarvexCryptoFirstCall, . - TarvexCryptoFirstCall\n"
    ".popsection\n");

#else
#error "Write the jumps to the crypto library for this processor."
#endif

#define HIDDEN_NAME(name) ".globl " name "\n.hidden " name "\n"
#define SECOND_NAME(second, first) ".globl " second "\n.set " second ", " first "\n"

// The slots lie in the order of the table, which is that of kCryptoFunctions.
asm(".pushsection .data.crypto_slots,\"aw\"\n"
    ".balign 8\n"
    ".globl TarvexCryptoSlots\n"
    ".hidden TarvexCryptoSlots\n"
    "TarvexCryptoSlots:\n"
    ".popsection\n"
#define FORWARDED(name) HIDDEN_NAME(#name) JUMP(#name) SECOND_NAME("ostrel_" #name, #name)
#define OWN(name) HIDDEN_NAME(#name) JUMP(#name)
#define RENAMED(name, successor) SECOND_NAME("ostrel_" #name, #successor)
#define GONE(name) ".globl ostrel_" #name "\n" JUMP("ostrel_" #name)
#include "tarvex/lib/ssl/crypto_functions.inc"
);
