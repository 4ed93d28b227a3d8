/*
 * Defines images as blocks of the text and draws them. A node holds only the content id,
 * description and width, while the picture comes from the preview registry. A view redraws itself
 * when its node or any preview changes. If the browser can't decode a picture, the view reports
 * that to the registry, so that all views of the same image show the error.
 */
import { Node } from '@tiptap/core'
import type { Node as DocumentNode } from '@tiptap/pm/model'
import type { NodeView, ViewMutationRecord } from '@tiptap/pm/view'
import { imageCid, imageWidth } from '../composer-html.ts'
import { ImagePreviewRegistry } from './image-previews.ts'

/** An image in the message. It refers to an attached file by content id, and the registry has its preview. */
export const InlineImage = Node.create<{ previews: ImagePreviewRegistry }>({
  name: 'inlineImage',
  group: 'block',
  atom: true,
  draggable: true,
  addOptions: () => ({ previews: new ImagePreviewRegistry() }),
  addAttributes: () => ({
    cid: { default: null, parseHTML: imageCid, renderHTML: ({ cid }) => ({ src: `cid:${cid}` }) },
    alt: { default: '', parseHTML: (image) => image.getAttribute('alt') ?? '' },
    width: { default: null, parseHTML: imageWidth },
  }),
  // False rejects the tag, so an image without a content id doesn't become this node. Null accepts
  // it, and the attributes above read their own values.
  parseHTML: () => [{ tag: 'img', getAttrs: (image) => (imageCid(image) ? null : false) }],
  renderHTML: ({ HTMLAttributes }) => ['img', HTMLAttributes],
  addNodeView() {
    return ({ node }) => new InlineImageView(node, this.options.previews)
  },
})

class InlineImageView implements NodeView {
  /** As wide as the text. A click beside the image selects it, and would otherwise put the caret above it. */
  readonly dom = document.createElement('div')
  readonly #figure = document.createElement('figure')
  readonly #image = document.createElement('img')
  readonly #caption = document.createElement('figcaption')
  readonly #retry = document.createElement('button')
  readonly #previews: ImagePreviewRegistry
  readonly #unsubscribe: () => void
  /**
   * Replaced by `update`, so handlers have to read the node from here and not from the
   * constructor.
   */
  #node: DocumentNode

  constructor(node: DocumentNode, previews: ImagePreviewRegistry) {
    this.#node = node
    this.#previews = previews
    this.#figure.className = 'inline-image'
    this.dom.contentEditable = 'false'
    this.#image.draggable = false
    this.#image.onerror = () => this.#fail()
    this.#retry.type = 'button'
    this.#retry.textContent = 'Retry image preview'
    // Looks up `retry` at the time of the click. The registry starts with an empty function, which
    // would be kept if it were passed directly.
    this.#retry.onclick = () => previews.retry()
    this.#figure.append(this.#image, this.#caption, this.#retry)
    this.dom.append(this.#figure)
    this.#unsubscribe = previews.subscribe(() => this.#show())
    this.#show()
  }

  /**
   * Returning true keeps the elements, so a picture that has loaded stays in place while its
   * description or width changes. For false, ProseMirror creates another view.
   */
  update(node: DocumentNode): boolean {
    if (node.type !== this.#node.type) return false
    this.#node = node
    this.#show()
    return true
  }

  selectNode(): void {
    this.#figure.classList.add('selected')
  }

  deselectNode(): void {
    this.#figure.classList.remove('selected')
  }

  /**
   * Keeps ProseMirror from handling a click on the button as a click on the image.
   */
  stopEvent(event: Event): boolean {
    return event.target === this.#retry
  }

  /**
   * ProseMirror would otherwise take the changes made by `#show` for edits. It still has to see
   * selection changes, because a browser can put the caret into the image.
   */
  ignoreMutation({ type }: ViewMutationRecord): boolean {
    return type !== 'selection'
  }

  destroy(): void {
    this.#unsubscribe()
  }

  #show(): void {
    const { cid, alt, width } = this.#node.attrs
    const { key, url, error } = this.#previews.get(cid) ?? {}
    this.#figure.dataset.cid = cid
    this.#figure.style.width = width ? `${width}px` : ''
    this.#figure.classList.toggle('sized', !!width)
    this.#image.alt = alt || 'Embedded image'
    this.#image.hidden = !url
    if (!url) this.#image.removeAttribute('src')
    else if (this.#image.src !== url) this.#image.src = url
    this.#caption.hidden = !!url
    this.#caption.textContent = url ? '' : (error ?? `Loading ${alt || 'image'}…`)
    // An error without a key means that the file was removed, so there is nothing to load again.
    this.#retry.hidden = !error || !key
  }

  #fail(): void {
    const { cid } = this.#node.attrs
    const preview = this.#previews.get(cid)
    if (!preview?.url) return
    const error = 'This image could not be decoded. Its file is still attached.'
    // Keeps the key, so that `loadPreviews` tries again only after `attempt` has changed. Without
    // the URL, the views remove the broken picture.
    this.#previews.set(cid, { key: preview.key, error })
  }
}
