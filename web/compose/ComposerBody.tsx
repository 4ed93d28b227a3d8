/*
 * Renders the editable text of the draft, as a textarea or as a rich text editor, and writes
 * changes back with composer.edit. Both forms register themselves on the composer, as fields.body
 * or editor, so that other code can reach the text. They also take over composer.caret, a position
 * to be applied once when the form appears. Switching between the forms replaces one component
 * with the other.
 */
import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { RASTER_TYPES } from '../../shared/lib/image-bytes.ts'
import { FileField } from '../ui/FileButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { pasteRaisedDigits } from '../ui/paste-raised-digits.ts'
import { isLocked } from './composer.ts'
import { addFiles, attachPastedImages, canQueueFiles } from './composer-files.ts'
import { markReferencedImages } from './composer-html.ts'
import { addFormatting, removeFormatting } from './composer-signature.ts'
import type { RichTextEditorProps, RichTextHandle } from './editor/RichTextEditor.tsx'
import { isBlocked } from './file-work.ts'
import { keepAsFile } from './inline-images.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

/**
 * If the editor can't be loaded, UnformattedText takes its place with the same props, so the user
 * can still read the text and switch to plain writing.
 */
const RichTextEditorLazy = lazyComponent(
  () => import('./editor/RichTextEditor.tsx').then((module) => module.RichTextEditor),
  'Opening formatting editor...',
  { errorFallback: UnformattedText },
)

/** The text of the message, plain or formatted. */
export function ComposerBody() {
  // Only undefined means plain. A formatted draft whose html is empty stays in the editor.
  const formatted = useComposerState((state) => state.record?.draft.html !== undefined)
  return formatted ? <FormattedBody /> : <PlainBody />
}

function PlainBody() {
  const composer = useComposer()
  const body = useComposerState((state) => state.record!.draft.body)
  const locked = useComposerState(isLocked)
  const blocked = useComposerState(() => isBlocked(composer))
  const element = useRef<HTMLTextAreaElement>(null)
  // Updated when the field loses focus, and 0 until then, so a text that was never focused has its
  // caret at the start.
  const lastCaret = useRef(0)

  // When the text changes by itself, e.g. with the signature of another sender, browsers move the caret to its end.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever the text has changed
  useLayoutEffect(() => {
    const field = element.current!
    // While the field has the focus, the user is typing and the caret must not be moved. A
    // position beyond the end of a shortened text is limited to its length by the browser.
    if (document.activeElement !== field) field.setSelectionRange(lastCaret.current, lastCaret.current)
  }, [body])

  useEffect(() => {
    const field = element.current!
    composer.fields.body = field
    // Runs after the layout effect above, so this caret wins over the remembered one. It is
    // cleared before use, or the next mount would take the focus again.
    const { caret } = composer
    if (caret !== null) {
      composer.caret = null
      field.focus({ preventScroll: true })
      field.setSelectionRange(caret, caret)
    }
    // Keeps the composer from holding on to a textarea that has left the page.
    return () => {
      composer.fields.body = null
    }
  }, [composer])

  return (
    <div className="composer-body">
      <textarea
        ref={element}
        dir="auto"
        aria-label="Message body"
        placeholder="Write something..."
        value={body}
        readOnly={locked}
        onBlur={(event) => {
          lastCaret.current = event.target.selectionStart
        }}
        onChange={(event) => composer.edit({ body: event.target.value })}
        onPaste={pasteRaisedDigits}
      />
      {/* Shown above the text, but the Tab key reaches the text first. */}
      <button type="button" className="link" disabled={blocked} onClick={() => addFormatting(composer)}>
        <Icon name="pen-line" />
        Formatting
      </button>
    </div>
  )
}

/** The text of a formatted message whose editor could not load. */
function UnformattedText({ disabled, onPlain }: Pick<RichTextEditorProps, 'disabled' | 'onPlain'>) {
  // The plain version of the formatted text. It is read-only, since a change here would not reach
  // the html of the draft.
  const body = useComposerState((state) => state.record!.draft.body)
  return (
    <>
      <textarea dir="auto" aria-label="Message body" readOnly value={body} />
      <button type="button" className="link" disabled={disabled} onClick={onPlain}>
        Write without formatting
      </button>
    </>
  )
}

function FormattedBody() {
  const composer = useComposer()
  const draft = useComposerState((state) => state.record!.draft)
  const locked = useComposerState(isLocked)
  const busy = useComposerState(() => !canQueueFiles(composer))
  const uploads = useWriting(({ options }) => options?.uploadsEnabled === true)
  // Undefined until there is a source, so the editor can't fetch images before that.
  const loadImage = useWriting(({ source }) => source?.attachment)
  const fileInput = useRef<HTMLInputElement>(null)
  const { attachments } = draft
  // React calls a ref function again, first with null, whenever it gets a new one. useCallback
  // avoids this on each render, which would detach the editor and attach it again.
  const setEditor = useCallback(
    (editor: RichTextHandle | null) => {
      composer.editor = editor
      const { caret } = composer
      // If the editor isn't ready yet, the caret stays on the composer instead of being used up.
      if (!editor?.ready || caret === null) return
      composer.caret = null
      editor.focus(caret)
    },
    [composer],
  )

  return (
    <div className="composer-body">
      <RichTextEditorLazy
        ref={setEditor}
        html={draft.html ?? ''}
        disabled={locked}
        images={attachments}
        localImages={composer.localImages}
        loadImage={loadImage}
        imageBusy={busy}
        onChange={(html, body) => {
          // Read from the composer at the time of the change, since the attachments of the last
          // render may be out of date. The html, the plain text and the marks on the images are
          // stored in one edit, so they always match.
          const files = composer.state.record!.draft.attachments
          composer.edit({ html, body, attachments: markReferencedImages(files, html) })
        }}
        onPlain={() => removeFormatting(composer)}
        onPasteImages={(images) => attachPastedImages(composer, images)}
        onImageRemoved={(cid) => keepAsFile(composer, cid)}
        onInsertImage={uploads ? () => fileInput.current?.click() : undefined}
      />
      <FileField
        ref={fileInput}
        label="Choose inline images"
        accept={[...RASTER_TYPES].join()}
        multiple
        onFiles={(files) => addFiles(composer, files, 'image')}
      />
    </div>
  )
}
