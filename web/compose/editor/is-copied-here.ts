/** The attribute of HTML that was copied from the editor. */
export const COPY_MARKER = 'data-tavro-copy'

/** Returns false if Safari has changed the HTML, which it does if "Paste" is chosen in the page's own menu. */
export function isCopiedHere(html: string): boolean {
  return html.includes(COPY_MARKER) && !html.includes('-webkit-tap-highlight-color')
}
