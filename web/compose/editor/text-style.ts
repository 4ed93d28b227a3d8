import { TextStyle } from '@tiptap/extension-text-style'
import { type Attrs, DOMParser, type TagParseRule } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { richColor } from '../../../shared/lib/rich-text.ts'

/** The formatting of the elements that `ReadableTextStyle` shows. */
const shownStyles = new WeakMap<HTMLElement, Attrs>()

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
      shownStyles.set(dom, mark.attrs)
      return { dom }
    },

  /**
   * While a word is being composed, ProseMirror reads the text from the page. If it found other colors there, it would
   * replace all of the colored text, and could put the caret behind it.
   */
  addProseMirrorPlugins() {
    const { schema } = this.editor
    const rule: TagParseRule = { tag: 'span', mark: this.name, getAttrs: (span) => shownStyles.get(span) ?? false }
    return [new Plugin({ props: { domParser: new DOMParser(schema, [rule, ...DOMParser.fromSchema(schema).rules]) } })]
  },
})

/** Whether a hexadecimal color is light: text in it needs a dark background, and dark text is readable on it. */
export function isLight(color: string): boolean {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return red * 0.3 + green * 0.59 + blue * 0.11 > 160
}
