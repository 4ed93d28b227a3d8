/**
 * Makes Safari focus buttons when they are pressed, which it only does if they have a tab index. Otherwise a press
 * looks as if the focus had left the surrounding element: an empty quick reply would close before its "Open in editor"
 * button is clicked.
 */
export function enablePressFocus(page: Document = document): void {
  const press = ({ target }: Event) => {
    const control = target instanceof Element && target.closest<HTMLElement>('button, input')
    if (control && !control.hasAttribute('tabindex')) control.tabIndex = 0
  }
  page.addEventListener('pointerdown', press, true)
}
