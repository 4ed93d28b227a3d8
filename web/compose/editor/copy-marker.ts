import { Extension } from '@tiptap/core'
import { DOMSerializer, type Schema } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { ComposerAttachment } from '../composer-draft.ts'
import { readableHtml } from './editor-content.ts'

const MARKER = 'data-tavro-copy'
/** Without the elements around the selection, which another page could have made up. */
const SLICE = /data-pm-slice="(\d+ \d+(?: -\d+)?) /

/** Marks HTML that is copied from the editor, so that its formatting stays exactly the same when it is pasted. */
export const CopyMarker = Extension.create({
  name: 'copyMarker',
  addProseMirrorPlugins() {
    return [new Plugin({ props: { clipboardSerializer: new MarkingSerializer(this.editor.schema) } })]
  },
})

/** Returns false if Safari has changed the HTML, which it does if "Paste" is chosen in the page's own menu. */
export function isCopiedHere(html: string): boolean {
  return html.includes(MARKER) && !html.includes('-webkit-tap-highlight-color')
}

/**
 * Prepares HTML that was copied from the editor. ProseMirror's attribute says where the selection began and ended.
 * Without it, spaces there would be lost.
 */
export function copiedHtml(html: string, images: readonly ComposerAttachment[]): string {
  const [, depths = '0 0'] = SLICE.exec(html) ?? []
  return readableHtml(html, images).replace(/^<\w+/, `$& data-pm-slice="${depths} []"`)
}

class MarkingSerializer extends DOMSerializer {
  constructor(schema: Schema) {
    super(DOMSerializer.nodesFromSchema(schema), DOMSerializer.marksFromSchema(schema))
  }

  override serializeFragment(...[content, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const copy = super.serializeFragment(content, options, target)
    if (!target && copy.firstChild instanceof Element) copy.firstChild.setAttribute(MARKER, '')
    return copy
  }
}
