const ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+$/

/** Whether mail can be written to an address as a card has it. */
export function usableAddress(address: string): boolean {
  return ADDRESS.test(address)
}
