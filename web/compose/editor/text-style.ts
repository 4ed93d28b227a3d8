import { TextStyle } from '@tiptap/extension-text-style'
import { richColor } from '../../../shared/lib/rich-text.ts'

/**
 * Colours are mostly chosen for white paper, and the editor is dark: it shows dark ones lighter than they are. The
 * message keeps them.
 */
export const ReadableTextStyle = TextStyle.extend({
  addMarkView:
    () =>
    ({ mark, HTMLAttributes }) => {
      const dom = document.createElement('span')
      dom.style.cssText = HTMLAttributes.style ?? ''
      const color = richColor(mark.attrs.color)
      const ground = richColor(mark.attrs.backgroundColor)
      if (ground && !color && isLight(ground)) dom.style.color = '#14181c'
      if (color && !ground) dom.style.color = `oklch(from ${color} max(l, 0.74) c h)`
      return { dom }
    },
})

/** Whether letters of this "#" colour are for a dark ground, and dark ones stand out on it. */
export function isLight(color: string): boolean {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return red * 0.3 + green * 0.59 + blue * 0.11 > 160
}
