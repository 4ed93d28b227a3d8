/** Whether people use this device mainly with their fingers. A laptop with a touch screen isn't one. */
export function isTouchScreen(): boolean {
  return matchMedia('(pointer: coarse)').matches
}
