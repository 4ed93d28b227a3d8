import { type EditorState, NodeSelection } from '@tiptap/pm/state'
import { useEditorState } from '@tiptap/react'
import { type Ref, useEffect, useId, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { showInView } from '../../ui/show-in-view.ts'
import { composerImageKey } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import type { SignatureFile } from '../signatures/signature-html.ts'
import { EditorToolbar } from './EditorToolbar.tsx'
import { ImageSettings } from './ImageSettings.tsx'
import { type ImageFiles, loadPreviews } from './image-previews.ts'
import { LinkEditor } from './LinkEditor.tsx'
import { MoreFormatting } from './MoreFormatting.tsx'
import { type ImagePosition, MessageEditor } from './message-editor.ts'
import './editor.css'

export interface RichTextHandle {
  ready: boolean
  /** Whether a word is being composed, as phone keyboards do with every word. */
  composing: boolean
  /** Where the caret is, for `focus`. */
  caret: number
  plainTextBeforeCaret: string
  /** The caret is placed as described for `Composer.caret`. */
  focus(caret?: number): void
  insertText(text: string): void
  /** Returns false if nothing was inserted. */
  insertHtml(html: string, images?: readonly ComposerAttachment[], atCaptured?: boolean): boolean
  /** Remembers the caret position for an image that still has to be selected or uploaded. */
  captureImagePosition(): void
  /** The position that was captured last. */
  imagePosition: ImagePosition | undefined
  insertImage(image: ComposerAttachment, width: number, position?: ImagePosition): boolean
  removeImage(cid: string): void
}

export interface RichTextEditorProps extends ImageFiles {
  ref?: Ref<RichTextHandle>
  html: string
  disabled?: boolean
  /** The accessible name of the text field. */
  label?: string
  isSignature?: boolean
  /** The attachments that the text may contain as images. */
  images?: readonly ComposerAttachment[]
  imageBusy?: boolean
  imageRemovalNotice?: string
  onChange(html: string, text: string): void
  /** Called when the user switches to plain text. */
  onPlain?(): void
  /** Called when the user wants to insert an image. It is then inserted with `insertImage`. */
  onInsertImage?(): void
  /** Attaches the images of pasted text. Those that aren't returned are omitted. */
  onPasteImages?(images: SignatureFile[]): ComposerAttachment[]
  /** Called when the user removes the selected image with the button for it, instead of deleting it like text. */
  onImageRemoved?(cid: string): void
}

const NO_IMAGES: ComposerAttachment[] = []

/** An editor for one formatted text. Give it a `key`, so that another text gets a new editor. */
export function RichTextEditor(props: RichTextEditorProps) {
  const { ref, html, images = NO_IMAGES, disabled = false, label = 'Message body', onChange, onPasteImages } = props
  const [editor, setEditor] = useState<MessageEditor | null>(null)
  const [notice, setNotice] = useState('')

  // A layout effect, because people may go on writing while a plain text becomes a formatted one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one editor for the life of the component
  useLayoutEffect(() => {
    const created = new MessageEditor(html, images, label, { onChange, onNotice: setNotice, onPasteImages })
    setEditor(created)
    return () => created.destroy()
  }, [])

  // A layout effect, because HTML that is set late would replace what was typed since.
  useLayoutEffect(() => {
    if (!editor?.ready) return
    editor.events = { onChange, onNotice: setNotice, onPasteImages }
    editor.isSignature = props.isSignature ?? false
    editor.setImages(images)
    editor.setHtml(html)
    editor.setEditable(!disabled)
  })
  usePreviews(editor, images, props)
  useImperativeHandle(ref, () => handleOf(editor, setNotice, props.imageRemovalNotice), [
    editor,
    props.imageRemovalNotice,
  ])

  if (!editor) return <p className="status-line">Opening formatting editor...</p>
  return <OpenEditor {...props} editor={editor} disabled={disabled} notice={notice} onNotice={setNotice} />
}

interface OpenEditorProps extends RichTextEditorProps {
  editor: MessageEditor
  disabled: boolean
  notice: string
  onNotice(notice: string): void
}

function OpenEditor(props: OpenEditorProps) {
  const { editor, disabled, notice, onPlain, onInsertImage } = props
  /** `count` is the `key` of the link editor, so that it always opens with the link at the caret. */
  const [link, setLink] = useState({ open: false, count: 0 })
  const [confirmsPlain, setConfirmsPlain] = useState(false)
  const [more, setMore] = useState(false)
  const moreId = useId()
  const content = useRef<HTMLDivElement>(null)
  const hasImage = useEditorState({ editor: editor.framework, selector: ({ editor: { state } }) => isImage(state) })

  useLayoutEffect(() => content.current!.append(editor.element), [editor])

  return (
    <section className="rich-text-editor" aria-label="Formatted message">
      <div ref={content} className="rich-text-content" />
      {/* Shown above the text, but the Tab key reaches the text first. */}
      <div className="rich-text-tools">
        <EditorToolbar
          editor={editor}
          disabled={disabled}
          more={more}
          moreId={moreId}
          imageBusy={props.imageBusy}
          onMore={() => setMore(!more)}
          onLink={() => setLink({ open: true, count: link.count + 1 })}
          onInsertImage={onInsertImage}
          onPlain={onPlain && (() => setConfirmsPlain(true))}
        />
        {more && <MoreFormatting id={moreId} editor={editor} disabled={disabled} />}
        {hasImage && <ImageSettings editor={editor} disabled={disabled} onRemove={(cid) => removeImage(props, cid)} />}
        {link.open && (
          <LinkEditor
            key={link.count}
            editor={editor}
            disabled={disabled}
            onClose={() => setLink({ ...link, open: false })}
          />
        )}
        {confirmsPlain && (
          <div ref={showInView} className="rich-text-panel rich-text-question">
            <p role="alert">
              Switch to plain text? Formatting and link targets will be removed. Message text stays. Images become file
              attachments.
            </p>
            <button
              type="button"
              className="quiet"
              onClick={() => {
                setConfirmsPlain(false)
                editor.resume()
              }}
            >
              Keep formatting
            </button>
            <button type="button" disabled={disabled} onClick={onPlain}>
              Remove formatting and switch
            </button>
          </div>
        )}
      </div>
      <p role="status" className="status-line">
        {notice}
      </p>
    </section>
  )
}

function isImage({ selection }: EditorState): boolean {
  return selection instanceof NodeSelection && selection.node.type.name === 'inlineImage'
}

function removeImage(props: OpenEditorProps, cid: string): void {
  const { editor, onNotice, imageRemovalNotice, onImageRemoved } = props
  if (editor.removeImage(cid)) {
    onImageRemoved?.(cid)
    onNotice(imageRemovalNotice ?? IMAGE_REMOVED)
  }
  editor.resume()
}

const IMAGE_REMOVED = 'Image removed from the message. Its file is kept as an attachment.'

function handleOf(
  editor: MessageEditor | null,
  onNotice: (notice: string) => void,
  removalNotice = IMAGE_REMOVED,
): RichTextHandle {
  return {
    get ready() {
      return editor?.ready === true
    },
    get composing() {
      return editor?.composing === true
    },
    get caret() {
      return editor?.caret ?? 0
    },
    get plainTextBeforeCaret() {
      return editor?.plainTextBeforeCaret ?? ''
    },
    focus: (caret = 0) => editor?.focus(caret),
    insertText: (text) => editor?.insertText(text),
    insertHtml: (html, images, atCaptured) => editor?.insertHtml(html, images, atCaptured) ?? false,
    captureImagePosition: () => editor?.captureImagePosition(),
    get imagePosition() {
      return editor?.imagePosition
    },
    insertImage: (image, width, position) => editor?.insertImage(image, width, position) ?? false,
    removeImage(cid) {
      if (editor?.removeImage(cid)) onNotice(removalNotice)
    },
  }
}

/** Loads the previews of the attached images. */
function usePreviews(
  editor: MessageEditor | null,
  images: readonly ComposerAttachment[],
  { localImages, loadImage }: ImageFiles,
): void {
  const [attempt, setAttempt] = useState(0)
  // `images` is a new array after each keystroke, so compare its content.
  const inlineImages = images.filter(composerImageKey)
  const imageIds = JSON.stringify(
    inlineImages.map((image) => [composerImageKey(image), image.blobId, image.sourceId, image.partId]),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: `imageIds` identifies the images
  useEffect(() => {
    if (!editor?.ready) return
    const cancel = new AbortController()
    editor.previews.retry = () => setAttempt(attempt + 1)
    loadPreviews(editor.previews, inlineImages, { localImages, loadImage }, attempt, cancel.signal)
    return () => cancel.abort()
  }, [editor, imageIds, localImages, loadImage, attempt])
}
