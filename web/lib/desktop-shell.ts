/** Whether the page runs in the desktop shell, whose browser names its runtime. */
export function isDesktopShell(): boolean {
  return /\bElectron\/\d/.test(navigator.userAgent)
}
