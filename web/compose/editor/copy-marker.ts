import { Extension } from '@tiptap/core'
import { DOMSerializer, type Schema } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { ComposerAttachment } from '../composer-draft.ts'
import { imageCid } from '../composer-html.ts'
import { readableHtml } from './editor-content.ts'
import { ImagePreviewRegistry } from './image-previews.ts'
import { COPY_MARKER } from './is-copied-here.ts'

/** Without the elements around the selection, which another page could have made up. */
const SLICE = /data-pm-slice="(\d+ \d+(?: -\d+)?) /

/**
 * Marks HTML that is copied from the editor, so that its formatting stays exactly the same when it is pasted. The images
 * are embedded in it, because another message doesn't have their files.
 */
export const CopyMarker = Extension.create<{ previews: ImagePreviewRegistry }>({
  name: 'copyMarker',
  addOptions: () => ({ previews: new ImagePreviewRegistry() }),
  addProseMirrorPlugins() {
    return [
      new Plugin({ props: { clipboardSerializer: new MarkingSerializer(this.editor.schema, this.options.previews) } }),
    ]
  },
})

/**
 * Prepares HTML that was copied from the editor. ProseMirror's attribute says where the selection began and ended.
 * Without it, spaces there would be lost.
 */
export function copiedHtml(html: string, images: readonly ComposerAttachment[]): string {
  const [, depths = '0 0'] = SLICE.exec(html) ?? []
  return readableHtml(html, images).replace(/^<\w+/, `$& data-pm-slice="${depths} []"`)
}

class MarkingSerializer extends DOMSerializer {
  readonly #previews: ImagePreviewRegistry

  constructor(schema: Schema, previews: ImagePreviewRegistry) {
    super(DOMSerializer.nodesFromSchema(schema), DOMSerializer.marksFromSchema(schema))
    this.#previews = previews
  }

  override serializeFragment(...[content, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const copy = super.serializeFragment(content, options, target)
    if (target) return copy
    if (copy.firstChild instanceof Element) copy.firstChild.setAttribute(COPY_MARKER, '')
    for (const image of (copy as DocumentFragment).querySelectorAll('img')) {
      const { url } = this.#previews.get(imageCid(image) ?? '') ?? {}
      if (url) image.setAttribute('src', url)
    }
    return copy
  }
}
