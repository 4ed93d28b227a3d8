/** Replaces `font` elements, which Gmail, Thunderbird and LibreOffice use for colors. */
export function replaceFonts(fragment: DocumentFragment): void {
  for (const font of fragment.querySelectorAll('font')) {
    const span = fragment.ownerDocument.createElement('span')
    span.style.cssText = font.style.cssText
    span.style.color ||= hexColor(font.color)
    span.append(...font.childNodes)
    font.replaceWith(span)
  }
}

/** A canvas converts color names to numbers. */
const context = document.createElement('canvas').getContext('2d')!

/** Converts color names, which messages don't support. */
export function hexColor(color: string): string {
  if (!/^[a-z]+$/i.test(color)) return color
  context.fillStyle = 'transparent'
  context.fillStyle = color
  return String(context.fillStyle)
}
