import { type ChainedCommands, Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { composerImageKey, newImageWidth } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { isAllowedComposerLink, sanitizeComposerHtml, textToHtmlParagraph } from '../composer-html.ts'
import type { SignatureFile } from '../signatures/signature-html.ts'
import { type Content, ContentWriter, readableHtml } from './editor-content.ts'
import { extractImages } from './embedded-images.ts'
import { continueBelow, ensureLineBelow } from './empty-lines.ts'
import { EDITOR_RULES, editorExtensions } from './extensions.ts'
import { caretOf, leaveImage } from './image-lines.ts'
import { ImagePreviewRegistry } from './image-previews.ts'
import { type Insertion, insertLoaded } from './insert-loaded.ts'
import { isCopiedHere } from './is-copied-here.ts'
import { keepComposedCaret } from './keep-composed-caret.ts'
import { pastedFiles } from './pasted-files.ts'
import { pastedHtml } from './pasted-html.ts'
import { endAtLine } from './split-lines.ts'

/**
 * While scrolling, the toolbar covers the top of the text, except in low windows, and "Attach files" the bottom. They
 * must not hide the caret.
 */
const scrollMargin = (editor: Element) => ({
  get top() {
    const tools = editor.closest('.rich-text-editor')?.querySelector('.rich-text-tools')
    const isSticky = tools && getComputedStyle(tools).position === 'sticky'
    return 15 + (isSticky ? tools.clientHeight : 0)
  },
  right: 0,
  bottom: 60,
  left: 0,
})

/** Otherwise, Tiptap would add a line break wherever the HTML of a signature is wrapped. */
const IGNORE_NEWLINES = { parseOptions: { preserveWhitespace: false } } as const

interface EditorEvents {
  onChange(html: string, text: string): void
  onNotice(notice: string): void
  /** Attaches the images of pasted text. Those that aren't returned are omitted. */
  onPasteImages?(images: SignatureFile[]): ComposerAttachment[]
}

/** A place in the text, which moves along while the user is writing. */
export interface ImagePosition {
  offset: number
}

/** Edits one formatted text with Tiptap. All HTML that comes in or goes out is sanitized. */
export class MessageEditor {
  readonly element = document.createElement('div')
  readonly previews = new ImagePreviewRegistry()
  readonly framework: Editor
  isSignature = false
  /** Replaced whenever the component renders, so that the callbacks are current. */
  events: EditorEvents
  #images: readonly ComposerAttachment[]
  #imageKeys: string
  #writer: ContentWriter
  readonly #composedCaret: MutationObserver
  /** The HTML that the parent component has. */
  #parentHtml: string
  #content: Content
  /** The plain text of what is being pasted. */
  #pastedText = ''
  /** The composer attaches the files that are being pasted. An image can also be in the HTML. */
  #hasPastedFiles = false
  /** Where to insert images that are still being uploaded. The last one is for the next image. */
  readonly #imagePositions: ImagePosition[] = []

  constructor(html: string, images: readonly ComposerAttachment[], label: string, events: EditorEvents) {
    this.events = events
    this.#images = images
    this.#imageKeys = keysOf(images)
    this.#writer = new ContentWriter(images)
    this.#composedCaret = keepComposedCaret(this.element, () => this.framework.view)
    this.framework = new Editor({
      element: this.element,
      extensions: editorExtensions(this.previews),
      content: readableHtml(html, images),
      injectCSS: false,
      ...EDITOR_RULES,
      editorProps: {
        attributes: {
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': label,
          class: 'rich-text',
          // A browser that translates the page would change what is sent.
          translate: 'no',
        },
        scrollThreshold: scrollMargin(this.element),
        scrollMargin: scrollMargin(this.element),
        transformPastedHTML: (pasted) => this.#pasted(pasted),
        handleDOMEvents: {
          // Escape belongs to the dialog.
          keydown: (_, event) => event.key === 'Escape',
          paste: (_, { clipboardData }) => this.#rememberText(clipboardData),
          drop: (_, { dataTransfer }) => this.#rememberText(dataTransfer),
        },
      },
      onTransaction: ({ transaction, appendedTransactions }) =>
        this.#mapImagePosition([transaction, ...appendedTransactions]),
      onUpdate: () => this.#changed(),
    })
    this.#parentHtml = html
    this.#content = this.#writer.write(this.framework.state.doc)
    this.#startInText()
  }

  get ready(): boolean {
    return !this.framework.isDestroyed
  }

  get composing(): boolean {
    return this.ready && this.framework.view.composing
  }

  /**
   * Completes the word that is being composed. Otherwise, the keyboards of phones would do that after its formatting was
   * changed, and restore the formatting or repeat the word.
   */
  finishComposition(): void {
    if (!this.composing) return
    this.framework.view.dom.blur()
    this.framework.view.focus()
  }

  get #writable(): boolean {
    return this.ready && this.framework.isEditable
  }

  destroy(): void {
    this.previews.retry = () => {}
    this.#composedCaret.disconnect()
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

  /** Shows HTML that was changed from outside. HTML that `onChange` has reported is ignored. */
  setHtml(html: string): void {
    if (html === this.#parentHtml) return
    this.#parentHtml = html
    const clean = sanitizeComposerHtml(html, this.#images)
    if (clean === this.#writer.write(this.framework.state.doc).html) return
    this.framework.commands.setContent(readableHtml(clean, this.#images), { emitUpdate: false })
    this.#content = this.#writer.write(this.framework.state.doc)
  }

  get #caretOffset(): number {
    return caretOf(this.framework.state.selection)
  }

  /** Where the caret is, for `focus`. */
  get caret(): number {
    return this.#caretOffset - 1
  }

  get plainTextBeforeCaret(): string {
    return this.#writer.textBefore(this.#caretOffset, this.framework.state.doc)
  }

  /** Focuses the text. The caret is placed as described for `Composer.caret`. */
  focus(caret: number): void {
    this.framework.commands.focus(this.#selectionAt(caret)?.from ?? 'start')
  }

  /** Focuses the text again at the last caret position. */
  resume(): void {
    // Tiptap's command does nothing if the text has the focus, even if the browser's caret is elsewhere.
    this.framework.view.focus()
    this.framework.commands.scrollIntoView()
  }

  insertText(text: string): void {
    this.framework.chain().focus().insertContentAt(this.#caretOffset, textToHtmlParagraph(text)).run()
  }

  insertHtml(html: string, images: readonly ComposerAttachment[] = [], atImagePosition = false): boolean {
    if (!this.#writable) return false
    this.#addImages(images)
    const content = readableHtml(html, this.#images)
    const insert: Insertion = (chain, position) => chain.insertContentAt(position, content, IGNORE_NEWLINES)
    if (atImagePosition) return this.#insertLoaded(insert)
    const caret = this.#caretOffset
    const chain = this.framework.chain().focus()
    if (!content.endsWith('</table>')) return insert(chain, caret).run()
    // Continue below the table instead of in its last cell.
    return insert(
      chain.command(({ tr }) => ensureLineBelow(tr, caret)),
      caret,
    )
      .command(({ tr }) => continueBelow(tr) > 0)
      .run()
  }

  captureImagePosition(): ImagePosition {
    const position = { offset: this.#caretOffset }
    this.#imagePositions.push(position)
    return position
  }

  get imagePosition(): ImagePosition | undefined {
    return this.#imagePositions.at(-1)
  }

  insertImage(image: ComposerAttachment, width: number, imagePosition = this.imagePosition): boolean {
    const { cid, name } = image
    if (!this.#writable || !cid) return false
    this.#addImages([image])
    const node = this.framework.schema.nodes.inlineImage!.create({ cid, alt: name, width })
    return this.#insertLoaded(
      (chain, position) =>
        chain.command(({ tr }) => {
          tr.replaceRangeWith(position, position, node)
          return true
        }),
      imagePosition,
    )
  }

  /** Removes all copies of an image as one undo step. */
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

  /** Returns false if messages may not contain the link. */
  applyLink(address: string): boolean {
    const href = address.trim()
    if (!isAllowedComposerLink(href)) return false
    leaveImage(this.framework.view)
    if (this.framework.state.selection.empty && !this.framework.isActive('link')) {
      const link = { type: 'text', text: href, marks: [{ type: 'link', attrs: { href } }] }
      this.framework.chain().focus().insertContent(link).run()
    } else this.#changeLink((chain) => chain.setLink({ href }))
    return true
  }

  removeLink(): void {
    this.#changeLink((chain) => chain.unsetLink())
  }

  /** Moves the caret behind the link, because what is typed next would replace it otherwise. */
  #changeLink(change: (chain: ChainedCommands) => ChainedCommands): void {
    change(this.framework.chain().focus().command(endAtLine).extendMarkRange('link'))
      .command(({ tr, commands }) => commands.setTextSelection(tr.selection.to))
      .run()
  }

  /** Remembers the plain text of a paste, since the HTML doesn't always show where lines end. */
  #rememberText(clipboard: DataTransfer | null): false {
    this.#pastedText = clipboard?.getData('text/plain') ?? ''
    this.#hasPastedFiles = pastedFiles(clipboard).length > 0
    return false
  }

  #pasted(pasted: string): string {
    this.events.onNotice('Supported formatting is kept. Remote embedded media is omitted.')
    // The same image can be in the text already, but the composer inserts the pasted file.
    const { html, images } = extractImages(pasted, this.#hasPastedFiles ? undefined : (url) => this.previews.keyOf(url))
    if (images.length && !this.#hasPastedFiles) {
      this.#addImages(this.events.onPasteImages?.(images) ?? [])
      // Shown immediately, and recognized if the same text is pasted twice.
      for (const { record, dataUrl } of images) this.previews.set(record.cid!, { url: dataUrl })
      if (!isCopiedHere(html)) void this.#limitWidths(images)
    }
    return pastedHtml(html, this.#pastedText, this.#images, this.isSignature)
  }

  /** Gives pasted images the size of inserted ones. Mail programs would show a photo far wider than the window. */
  async #limitWidths(images: readonly SignatureFile[]): Promise<void> {
    const widths = new Map<string, number>()
    for (const { file, record } of images) widths.set(record.cid!, await newImageWidth(file))
    if (!this.ready) return
    const { state, view } = this.framework
    const transaction = state.tr.setMeta('addToHistory', false)
    state.doc.descendants(({ attrs }, position) => {
      if (widths.has(attrs.cid) && !attrs.width) transaction.setNodeAttribute(position, 'width', widths.get(attrs.cid))
    })
    view.dispatch(transaction)
  }

  /** Inserts several images or signatures in the order of the calls. */
  #insertLoaded(insert: Insertion, captured = this.imagePosition): boolean {
    // The text may have been in another editor when the position was captured.
    const imagePosition = this.#imagePositions.find((each) => each === captured) ?? this.captureImagePosition()
    const { isInserted, below } = insertLoaded(this.framework, imagePosition.offset, insert)
    imagePosition.offset = below
    return isInserted
  }

  /** A new image can be inserted before the parent component has added it to `images`. */
  #addImages(images: readonly ComposerAttachment[]): void {
    const merged = new Map([...this.#images, ...images].map((image) => [composerImageKey(image), image]))
    if (images.length) this.setImages([...merged.values()])
  }

  /** Otherwise, an image at the beginning would be selected, and replaced by the next keystroke. */
  #startInText(): void {
    const { view } = this.framework
    // Any transaction adds an empty line below a list, table or image at the end. It may be the only one.
    view.dispatch(view.state.tr.setMeta('addToHistory', false))
    view.dispatch(view.state.tr.setSelection(findText(view.state.doc.resolve(0), 1)!))
  }

  #selectionAt(caret: number): Selection | null {
    const { doc } = this.framework.state
    if (caret >= 0) return findText(doc.resolve(Math.min(caret + 1, doc.content.size)), 1)
    const [, ...blocksBelow] = doc.children.slice(caret)
    const sizeBelow = blocksBelow.reduce((size, { nodeSize }) => size + nodeSize, 0)
    return findText(doc.resolve(doc.content.size - sizeBelow), -1)
  }

  #mapImagePosition(transactions: readonly Transaction[]): void {
    for (const { mapping } of transactions)
      for (const position of this.#imagePositions) position.offset = mapping.map(position.offset, -1)
  }

  #changed(): void {
    const content = this.#writer.write(this.framework.state.doc)
    if (content.html === this.#content.html && content.text === this.#content.text) return
    this.#content = content
    this.#parentHtml = content.html
    this.events.onChange(content.html, content.text)
  }
}

/** Finds the nearest text. If an image were selected instead, what people type next would replace it. */
function findText(position: ResolvedPos, direction: 1 | -1): Selection | null {
  return Selection.findFrom(position, direction, true) ?? Selection.findFrom(position, -direction, true)
}

function keysOf(images: readonly ComposerAttachment[]): string {
  return JSON.stringify(images.map((image) => composerImageKey(image)).filter(Boolean))
}
