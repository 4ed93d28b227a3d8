/**
 * Safari gives a pressed button the focus only when it has a tab index of its own. Without it the press would seem to
 * leave what holds the button: an empty quick reply would close before its "Open in editor" is clicked.
 */
export function enablePressFocus(page: Document = document): void {
  const press = ({ target }: Event) => {
    const control = target instanceof Element && target.closest<HTMLElement>('button, input')
    if (control && !control.hasAttribute('tabindex')) control.tabIndex = 0
  }
  page.addEventListener('pointerdown', press, true)
}
