import { TextStyle } from '@tiptap/extension-text-style'
import { richColor } from '../../../shared/lib/rich-text.ts'

/**
 * Colors are usually chosen for a white background, but the editor is dark. It shows dark colors lighter than they are
 * in the message.
 */
export const ReadableTextStyle = TextStyle.extend({
  addMarkView:
    () =>
    ({ mark, HTMLAttributes }) => {
      const dom = document.createElement('span')
      dom.style.cssText = HTMLAttributes.style ?? ''
      const color = richColor(mark.attrs.color)
      const background = richColor(mark.attrs.backgroundColor)
      if (background && !color && isLight(background)) dom.style.color = '#14181c'
      if (color && !background) dom.style.color = `oklch(from ${color} max(l, var(--min-lightness)) c h)`
      return { dom }
    },
})

/** Whether a hexadecimal color is light: text in it needs a dark background, and dark text is readable on it. */
export function isLight(color: string): boolean {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return red * 0.3 + green * 0.59 + blue * 0.11 > 160
}
