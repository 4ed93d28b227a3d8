/**
 * When a dialog opens or closes, Firefox reports the new focus while it hides or shows the page for screen readers. Orca
 * then says nothing, and takes the letters that people type for commands, or the other way round. So the control gets the
 * focus again a moment later, unless somebody is already typing.
 */
export function repeatFocus(): void {
  // Orca only exists on Linux.
  if (!/X11.*Firefox/.test(navigator.userAgent)) return
  let control: HTMLElement | null = null
  const leave = () => {
    // Orca reads dialogs that have the focus themselves, and would read them twice.
    control = document.querySelector<HTMLElement>(':focus-visible:not(dialog)')
    control?.blur()
    timer = setTimeout(finish, 100)
  }
  const finish = () => {
    clearTimeout(timer)
    removeEventListener('keydown', finish, true)
    if (document.activeElement === document.body) control?.focus({ preventScroll: true })
  }
  let timer = setTimeout(leave, 100)
  addEventListener('keydown', finish, true)
}
