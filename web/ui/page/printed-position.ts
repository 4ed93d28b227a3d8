/**
 * Firefox prints lists from their start, and the calendar from midnight. So the styles for paper move the content of
 * scrolled elements. They can only know the position from here.
 */
export function keepPrintedPosition(): void {
  window.addEventListener('beforeprint', () => {
    for (const element of document.querySelectorAll<HTMLElement>('*')) {
      const { scrollTop, clientHeight, style } = element
      if (!scrollTop && !style?.getPropertyValue('--scrolled')) continue
      style.setProperty('--scrolled', `${scrollTop}px`)
      style.setProperty('--scrolled-heights', `${scrollTop / clientHeight}`)
    }
  })
}
