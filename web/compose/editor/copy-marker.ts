import { Extension } from '@tiptap/core'
import { DOMSerializer, type Schema } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

const MARKER = 'data-tavro-copy'

/** Marks HTML that is copied from the editor, so that its formatting stays exactly the same when it is pasted. */
export const CopyMarker = Extension.create({
  name: 'copyMarker',
  addProseMirrorPlugins() {
    return [new Plugin({ props: { clipboardSerializer: new MarkingSerializer(this.editor.schema) } })]
  },
})

export function isCopiedHere(html: string): boolean {
  return html.includes(MARKER)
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
