import { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { NodeSelection, Selection, type Transaction } from '@tiptap/pm/state'
import { composerImageKey } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { isAllowedComposerLink, sanitizeComposerHtml, textToHtmlParagraph } from '../composer-html.ts'
import { type Content, ContentWriter, readableHtml } from './editor-content.ts'
import { editorExtensions } from './extensions.ts'
import { ImagePreviewRegistry } from './image-previews.ts'
import { openLineBelow } from './line-commands.ts'
import { pastedHtml } from './pasted-html.ts'
import { pastedText } from './pasted-lines.ts'

/** The tools stay over the text when it scrolls: the caret must not go under them. */
const UNDER_TOOLS = { top: 60, right: 0, bottom: 12, left: 0 }

interface EditorEvents {
  onChange(html: string, text: string): void
  onNotice(notice: string): void
}

/** One text under edit. Whatever HTML comes in or goes out is reduced to what a message may hold. */
export class MessageEditor {
  readonly element = document.createElement('div')
  readonly previews = new ImagePreviewRegistry()
  readonly framework: Editor
  /** Replaced at every render of the component, so that they are never out of date. */
  events: EditorEvents
  #images: readonly ComposerAttachment[]
  #imageKeys: string
  #writer: ContentWriter
  /** The HTML that the parent has, as it knows it. */
  #known: string
  #content: Content
  /** What is pasted just now, as plain text. */
  #plain = ''
  /** Where the next image goes. */
  #captured: number | null = null

  constructor(html: string, images: readonly ComposerAttachment[], label: string, events: EditorEvents) {
    this.events = events
    this.#images = images
    this.#imageKeys = keysOf(images)
    this.#writer = new ContentWriter(images)
    this.framework = new Editor({
      element: this.element,
      extensions: editorExtensions(this.previews),
      content: readableHtml(html, images),
      injectCSS: false,
      editorProps: {
        attributes: { role: 'textbox', 'aria-multiline': 'true', 'aria-label': label, class: 'rich-text' },
        scrollThreshold: UNDER_TOOLS,
        scrollMargin: UNDER_TOOLS,
        transformPastedHTML: (pasted) => this.#pasted(pasted),
        clipboardTextParser: pastedText,
        handleDOMEvents: {
          // It is for the dialog around.
          keydown: (_, { key }) => key === 'Escape',
          paste: (_, { clipboardData }) => this.#keepPlain(clipboardData),
          drop: (_, { dataTransfer }) => this.#keepPlain(dataTransfer),
        },
        // Files are for the parent to take.
        handleDrop: (_, event) => (event.dataTransfer?.files.length ?? 0) > 0,
      },
      onTransaction: ({ transaction, appendedTransactions }) => this.#follow([transaction, ...appendedTransactions]),
      onUpdate: () => this.#changed(),
    })
    this.#known = html
    this.#content = this.#writer.write(this.framework.state.doc)
  }

  get ready(): boolean {
    return !this.framework.isDestroyed
  }

  get #writable(): boolean {
    return this.ready && this.framework.isEditable
  }

  destroy(): void {
    this.previews.retry = () => {}
    this.framework.destroy()
    this.previews.clear()
  }

  setEditable(editable: boolean): void {
    if (editable !== this.framework.isEditable) this.framework.setEditable(editable, false)
  }

  setImages(images: readonly ComposerAttachment[]): void {
    if (images === this.#images) return
    this.#images = images
    const keys = keysOf(images)
    if (keys === this.#imageKeys) return
    this.#imageKeys = keys
    this.#writer = new ContentWriter(images)
  }

  /** Takes over a text that changed outside. What comes back from `onChange` is known and costs nothing. */
  setHtml(html: string): void {
    if (html === this.#known) return
    this.#known = html
    const clean = sanitizeComposerHtml(html, this.#images)
    if (clean === this.#writer.write(this.framework.state.doc).html) return
    this.framework.commands.setContent(readableHtml(clean, this.#images), { emitUpdate: false })
    this.#content = this.#writer.write(this.framework.state.doc)
  }

  /** Puts the caret behind so many characters of the text. */
  focus(characters: number): void {
    const { doc } = this.framework.state
    const near = Selection.near(doc.resolve(Math.min(characters + 1, doc.content.size)))
    this.framework.commands.focus(characters ? near.from : 'start')
  }

  /** Puts the focus back to where the caret was. */
  resume(): void {
    this.framework.commands.focus()
  }

  insertText(text: string): void {
    this.framework.chain().focus().insertContentAt(this.#caret(), textToHtmlParagraph(text)).run()
  }

  insertHtml(html: string, images: readonly ComposerAttachment[] = [], atCaptured = false): boolean {
    if (!this.#writable) return false
    this.#merge(images)
    const position = (atCaptured ? this.#captured : null) ?? this.#caret()
    if (atCaptured) this.#captured = null
    return this.framework.chain().focus().insertContentAt(position, readableHtml(html, this.#images)).run()
  }

  captureImagePosition(): void {
    this.#captured = this.#caret()
  }

  /** Images that are inserted one after the other stand so. */
  insertImage(image: ComposerAttachment, width: number): boolean {
    const { cid, name } = image
    if (!this.#writable || !cid) return false
    this.#merge([image])
    const position = this.#captured ?? this.#caret()
    const { inlineImage, paragraph } = this.framework.schema.nodes
    const node = inlineImage!.create({ cid, alt: name, width })
    let after = position
    const inserted = this.framework
      .chain()
      .focus()
      .command(({ tr }) => {
        openLineBelow(tr, position)
        tr.replaceRangeWith(position, position, node)
        tr.mapping.maps.at(-1)?.forEach((_from, _to, _start, end) => {
          after = end
        })
        // The image itself would be selected, and replaced by what is typed next.
        if (!tr.doc.resolve(after).nodeAfter) tr.insert(after, paragraph!.create())
        tr.setSelection(Selection.near(tr.doc.resolve(after))).scrollIntoView()
        return true
      })
      .run()
    this.#captured = after
    return inserted
  }

  /** One undo brings all of them back. */
  removeImage(cid: string): boolean {
    if (!this.#writable) return false
    const { state, view } = this.framework
    const transaction = closeHistory(state.tr)
    state.doc.descendants((node, position) => {
      if (node.type.name !== 'inlineImage' || node.attrs.cid !== cid) return
      const at = transaction.mapping.map(position)
      transaction.delete(at, at + node.nodeSize)
    })
    view.dispatch(transaction)
    return true
  }

  /** Changes the selected image and keeps it selected. */
  setImageAttribute(name: 'alt' | 'width', value: string | number | null): void {
    const { state, view } = this.framework
    view.dispatch(state.tr.setNodeAttribute(state.selection.from, name, value))
  }

  /** False when a message may not link there. */
  applyLink(address: string): boolean {
    const href = address.trim()
    if (!isAllowedComposerLink(href)) return false
    const chain = this.framework.chain().focus()
    if (this.framework.state.selection.empty && !this.framework.isActive('link'))
      chain.insertContent({ type: 'text', text: href, marks: [{ type: 'link', attrs: { href } }] }).run()
    else chain.extendMarkRange('link').setLink({ href }).run()
    return true
  }

  removeLink(): void {
    this.framework.chain().focus().extendMarkRange('link').unsetLink().run()
  }

  /** The HTML alone does not always tell where lines end. */
  #keepPlain(data: DataTransfer | null): false {
    this.#plain = data?.getData('text/plain') ?? ''
    return false
  }

  #pasted(html: string): string {
    this.events.onNotice('Supported formatting is kept. Remote embedded media is omitted.')
    return pastedHtml(html, this.#plain)
  }

  /** A new image can go into the text before the parent lists it. */
  #merge(images: readonly ComposerAttachment[]): void {
    const merged = new Map([...this.#images, ...images].map((image) => [composerImageKey(image), image]))
    if (images.length) this.setImages([...merged.values()])
  }

  #caret(): number {
    const { selection } = this.framework.state
    return selection instanceof NodeSelection ? selection.to : selection.from
  }

  #follow(transactions: readonly Transaction[]): void {
    for (const { mapping } of transactions)
      if (this.#captured !== null) this.#captured = mapping.map(this.#captured, -1)
  }

  #changed(): void {
    const content = this.#writer.write(this.framework.state.doc)
    if (content.html === this.#content.html && content.text === this.#content.text) return
    this.#content = content
    this.#known = content.html
    this.events.onChange(content.html, content.text)
  }
}

function keysOf(images: readonly ComposerAttachment[]): string {
  return JSON.stringify(images.map((image) => composerImageKey(image)).filter(Boolean))
}
