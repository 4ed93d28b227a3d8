import { type EditorState, NodeSelection } from '@tiptap/pm/state'
import { useEditorState } from '@tiptap/react'
import { type Ref, useEffect, useId, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { composerImageKey } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { EditorToolbar } from './EditorToolbar.tsx'
import { ImageSettings } from './ImageSettings.tsx'
import { type ImageFiles, loadPreviews } from './image-previews.ts'
import { LinkEditor } from './LinkEditor.tsx'
import { MoreFormatting } from './MoreFormatting.tsx'
import { MessageEditor } from './message-editor.ts'
import './editor.css'

export interface RichTextHandle {
  ready: boolean
  /** `characters`: how far into the text the caret goes. */
  focus(characters?: number): void
  insertText(text: string): void
  /** False when nothing was inserted. */
  insertHtml(html: string, images?: readonly ComposerAttachment[], atCaptured?: boolean): boolean
  /** Keeps the place for an image that still has to be chosen or uploaded. */
  captureImagePosition(): void
  insertImage(image: ComposerAttachment, width: number): boolean
  removeImage(cid: string): void
}

export interface RichTextEditorProps extends ImageFiles {
  ref?: Ref<RichTextHandle>
  html: string
  disabled?: boolean
  /** Names the text. */
  label?: string
  /** The files that the text may show as images. */
  images?: readonly ComposerAttachment[]
  imageBusy?: boolean
  imageRemovalNotice?: string
  onChange(html: string, text: string): void
  /** Gives up the formatting. */
  onPlain?(): void
  /** Lets the user choose an image, for `insertImage`. */
  onInsertImage?(): void
}

const NO_IMAGES: ComposerAttachment[] = []

/** Edits one formatted text. Another text needs another editor: give it a `key`. */
export function RichTextEditor(props: RichTextEditorProps) {
  const { ref, html, images = NO_IMAGES, disabled = false, label = 'Message body', onChange } = props
  const [editor, setEditor] = useState<MessageEditor | null>(null)
  const [notice, setNotice] = useState('')

  // biome-ignore lint/correctness/useExhaustiveDependencies: one editor for the life of the component
  useEffect(() => {
    const created = new MessageEditor(html, images, label, { onChange, onNotice: setNotice })
    setEditor(created)
    return () => created.destroy()
  }, [])

  // Before anything else can be typed: a text that arrives late would take the place of a newer one.
  useLayoutEffect(() => {
    if (!editor?.ready) return
    editor.events = { onChange, onNotice: setNotice }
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
  /** Counts the openings: each begins with the link at the caret. */
  const [link, setLink] = useState({ open: false, count: 0 })
  const [asksPlain, setAsksPlain] = useState(false)
  const [more, setMore] = useState(false)
  const moreId = useId()
  const content = useRef<HTMLDivElement>(null)
  const hasImage = useEditorState({ editor: editor.framework, selector: ({ editor: { state } }) => isImage(state) })

  useLayoutEffect(() => content.current!.append(editor.element), [editor])

  return (
    <section className="rich-text-editor" aria-label="Formatted message">
      <div ref={content} className="rich-text-content" />
      {/* Above the text, but the Tab key comes to that first. */}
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
          onPlain={onPlain && (() => setAsksPlain(true))}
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
        {asksPlain && (
          <div className="rich-text-panel rich-text-question">
            <p>
              Switch to plain text? Formatting and link targets will be removed. Message text stays. Images become file
              attachments.
            </p>
            <button
              type="button"
              className="quiet"
              onClick={() => {
                setAsksPlain(false)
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

function removeImage({ editor, onNotice, imageRemovalNotice }: OpenEditorProps, cid: string): void {
  if (editor.removeImage(cid)) onNotice(imageRemovalNotice ?? IMAGE_REMOVED)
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
    focus: (characters = 0) => editor?.focus(characters),
    insertText: (text) => editor?.insertText(text),
    insertHtml: (html, images, atCaptured) => editor?.insertHtml(html, images, atCaptured) ?? false,
    captureImagePosition: () => editor?.captureImagePosition(),
    insertImage: (image, width) => editor?.insertImage(image, width) ?? false,
    removeImage(cid) {
      if (editor?.removeImage(cid)) onNotice(removalNotice)
    },
  }
}

/** Keeps the pictures of the attached images loaded. */
function usePreviews(
  editor: MessageEditor | null,
  images: readonly ComposerAttachment[],
  { localImages, loadImage }: ImageFiles,
): void {
  const [attempt, setAttempt] = useState(0)
  // The list is made anew with every keystroke.
  const shown = images.filter(composerImageKey)
  const wanted = JSON.stringify(
    shown.map((image) => [composerImageKey(image), image.blobId, image.sourceId, image.partId]),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: `wanted` stands for the images
  useEffect(() => {
    if (!editor?.ready) return
    const cancel = new AbortController()
    editor.previews.retry = () => setAttempt(attempt + 1)
    loadPreviews(editor.previews, shown, { localImages, loadImage }, attempt, cancel.signal)
    return () => cancel.abort()
  }, [editor, wanted, localImages, loadImage, attempt])
}
