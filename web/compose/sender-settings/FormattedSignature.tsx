/*
 * Shows a sender's formatted signature as a preview, or in a rich-text editor once editing has
 * begun. The parent owns the signature as one HTML string with its images embedded. During
 * editing, a local set keeps the HTML apart from its images, and what the editor reports is joined
 * into one string again for `onChange`. Images arrive through the file field or a paste, and the
 * size and count limits are checked before they join the set. Failures go to the parent through
 * `onError`.
 */
import { type MouseEvent, useCallback, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { RASTER_TYPES } from '../../../shared/lib/image-bytes.ts'
import {
  SIGNATURE_IMAGE_COUNT,
  SIGNATURE_IMAGE_LIMIT,
  SIGNATURE_IMAGES_LIMIT,
  signatureImageData,
} from '../../../shared/mail/signature-images.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { FileField } from '../../ui/FileButton.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { newImageWidth } from '../attachments.ts'
import { textToHtmlParagraph } from '../composer-html.ts'
import { readBlobAsDataUrl } from '../data-url.ts'
import { pastedFiles } from '../editor/pasted-files.ts'
import type { RichTextHandle } from '../editor/RichTextEditor.tsx'
import {
  extractSignatureImages,
  inlineSignatureImages,
  type SignatureFile,
  type SignatureImageSet,
  signatureFile,
  signatureHtmlToText,
  storedSignatureHtml,
  withSignatureFile,
} from '../signatures/signature-html.ts'

const RichTextEditorLazy = lazyComponent(
  () => import('../editor/RichTextEditor.tsx').then((module) => module.RichTextEditor),
  'Opening signature editor...',
)

interface FormattedSignatureProps {
  /** The HTML that will be saved, with its images embedded. */
  signature: string
  /**
   * The text that a new formatted signature starts with when `signature` is empty.
   */
  plainSignature: string
  /** The mail server has stored only the text of the signature, because there was no room for the rest. */
  isStoredHere?: boolean
  disabled: boolean
  /**
   * Held by the parent, so that it can also block saving, closing and switching senders while an
   * image is read.
   */
  imageBusy: boolean
  onChange(signature: string): void
  onPlainSignature(text: string): void
  onImageBusy(busy: boolean): void
  onError(error: string): void
}

/** Shows and edits a sender's formatted signature. Give it a `key`, so that another sender gets a new editor. */
export function FormattedSignature(props: FormattedSignatureProps) {
  const { signature, plainSignature, disabled, imageBusy, onChange, onPlainSignature, onError } = props
  // Null while the preview is shown. Once set, it isn't refreshed from `signature`, which is why
  // another sender needs a new `key`.
  const [edited, setEdited] = useState<SignatureImageSet | null>(null)
  const editor = useRef<RichTextHandle>(null)
  const fileInput = useRef<HTMLInputElement>(null)
  const blocked = disabled || imageBusy
  // The editor loads lazily, so its handle can arrive well after the click that opened it. The
  // callback has to stay the same between renders: React would otherwise detach and attach the ref
  // on each render, and the focus would jump back to the editor.
  const setEditor = useCallback((opened: RichTextHandle | null) => {
    editor.current = opened
    if (opened?.ready) opened.focus()
  }, [])

  const edit = () => {
    try {
      // If this throws, `setEdited` isn't reached, so the preview stays and the stored signature
      // is untouched.
      const set = extractSignatureImages(signature || textToHtmlParagraph(plainSignature))
      setEdited(set)
      onError('')
      // A new signature is reported at once, so that it can be saved without typing anything. An
      // existing one isn't reported here, because opening it changes nothing yet.
      if (!signature) onChange(inlineSignatureImages(set.html, set))
    } catch (failure) {
      onError(errorMessage(failure, 'The signature images could not load.'))
    }
  }
  // Reads one file, adds it to the set and then inserts it into the editor, in that order. A paste
  // can call this while the preview is shown; without an open and ready editor, the file is
  // ignored without a message.
  const addImage = async (file: File) => {
    if (blocked || !edited || !editor.current?.ready) return
    props.onImageBusy(true)
    onError('')
    try {
      const added = await readSignatureFile(file, edited)
      const width = await newImageWidth(file)
      // The editor accepts an image only if it is in `images`.
      flushSync(() => setEdited((set) => set && withSignatureFile(set, added)))
      // The editor may have closed while the file was read, in which case the result is undefined
      // and counts as a failure too. The image then stays in the set, but `checkRoom` doesn't
      // count it while the HTML has no reference to it.
      if (!editor.current?.insertImage(added.record, width))
        throw new Error('The image could not be inserted. Try again.')
    } catch (failure) {
      onError(errorMessage(failure, 'The image could not load.'))
    } finally {
      // Runs after a failure too, as the buttons would otherwise stay blocked.
      props.onImageBusy(false)
    }
  }
  // Accepts or refuses a paste as a whole: an error returns an empty list, and no image joins the
  // set. `edited` can't be null here, because the editor that calls this is rendered only when it
  // is set.
  const addPastedImages = (added: SignatureFile[]) => {
    try {
      // The pasted images are checked together. With two images in the text and three pasted, the
      // total of five is over the limit of four, so none is added.
      checkRoom(
        edited!,
        added.map(({ file }) => file),
      )
      // What the editor reports after the paste refers to these images.
      flushSync(() => setEdited(added.reduce(withSignatureFile, edited!)))
      return added.map(({ record }) => record)
    } catch (failure) {
      onError(errorMessage(failure, 'The image could not load.'))
      return []
    }
  }

  return (
    <section
      className="formatted-signature"
      aria-label="Formatted signature settings"
      onPaste={({ clipboardData }) => {
        // Such as a logo that was copied from a website.
        const [file] = pastedFiles(clipboardData)
        // Only the first file of a paste is used here.
        if (!file) return
        // Done before `addImage` starts waiting for the file, since the selection may move in the
        // meantime.
        editor.current?.captureImagePosition()
        addImage(file)
      }}
    >
      <h3>Formatted signature</h3>
      <p className="note">
        Used when inserting a formatted signature. Existing drafts keep their signatures. Images are included with your
        messages. Remote images and unsupported styling are omitted.
      </p>
      {edited ? (
        <RichTextEditorLazy
          ref={setEditor}
          label="Formatted signature"
          isSignature
          html={edited.html}
          images={edited.images}
          localImages={edited.files}
          imageBusy={imageBusy}
          imageRemovalNotice="Image removed from this signature. Undo restores it while the editor is open."
          disabled={disabled}
          onChange={(html) => {
            // Replaces only the HTML. The images stay in the set even when they are deleted from
            // the text, so that undo can bring them back.
            setEdited((set) => set && { ...set, html })
            // Uses the images of this render. This is why both ways of adding an image call
            // `flushSync` first: the HTML could otherwise refer to an image that this `edited`
            // doesn't have yet.
            onChange(inlineSignatureImages(html, edited))
          }}
          onPasteImages={addPastedImages}
          onInsertImage={() => fileInput.current?.click()}
        />
      ) : signature ? (
        <SignaturePreview signature={signature} />
      ) : (
        <p className="signature-none">No formatted signature.</p>
      )}
      {props.isStoredHere && (
        <p className="note">
          This signature is too large for your mail server, so Tavro stores it. Other programs only show its text.
        </p>
      )}
      <FileField
        ref={fileInput}
        label="Choose signature image"
        accept={[...RASTER_TYPES].join()}
        onFiles={([file]) => file && addImage(file)}
      />
      <div className="signature-actions">
        {!edited && (
          <button type="button" disabled={blocked} onClick={edit}>
            {signature ? 'Edit formatted signature' : 'Add formatted signature'}
          </button>
        )}
        {signature && (
          <>
            <button
              type="button"
              className="quiet"
              disabled={blocked}
              onClick={() => onPlainSignature(signatureHtmlToText(signature))}
            >
              Use this text for plain messages
            </button>
            <button
              type="button"
              className="quiet"
              disabled={blocked}
              onClick={() => {
                // Closes the editor as well. Without a signature, the next edit starts from the
                // plain text again.
                setEdited(null)
                onChange('')
              }}
            >
              Remove formatted signature
            </button>
          </>
        )}
      </div>
      {edited && (
        <p className="note">
          Editing keeps supported formatting, links and images. Use images up to 128 KiB each (256 KiB total). The
          original server signature is unchanged until you save.
        </p>
      )}
    </section>
  )
}

/**
 * Links look as they will in a message, but clicking one doesn't leave the page: the click bubbles
 * up to the section, which cancels it.
 */
function SignaturePreview({ signature }: { signature: string }) {
  const preventNavigation = (event: MouseEvent) => event.preventDefault()
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: pressing Enter on a link also fires a click event
    <section
      className="signature-preview"
      aria-label="Signature preview"
      onClick={preventNavigation}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: it has just been sanitized
      dangerouslySetInnerHTML={{ __html: storedSignatureHtml(signature) }}
    />
  )
}

/**
 * The limits come first, so that a file that is too large isn't read into memory.
 */
async function readSignatureFile(file: File, set: SignatureImageSet) {
  checkRoom(set, [file])
  // The type that the file claims isn't enough: text in a file marked `image/gif` is refused.
  const image = signatureImageData(await readBlobAsDataUrl(file, file.type))
  if (!image) throw new Error('Choose a PNG, JPEG, GIF or WebP image.')
  return signatureFile(image, file.name)
}

/**
 * Throws if the added files don't fit beside the images that the text still uses. A file of
 * exactly the limit passes, while 131,073 bytes is one too many for 128 KiB.
 */
function checkRoom({ html, images }: SignatureImageSet, added: File[]): void {
  if (added.some(({ size }) => size > SIGNATURE_IMAGE_LIMIT))
    throw new Error('Choose a signature image no larger than 128 KiB.')
  // Images that were deleted from the text aren't saved, so they don't count.
  const files = [...images.filter(({ cid }) => html.includes(`cid:${cid}`)), ...added]
  // Stored images and new files both have a `size`. Three images of 80 KiB and a new one of 20 KiB
  // make 260 KiB, which is refused although there are only four.
  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  if (files.length > SIGNATURE_IMAGE_COUNT || bytes > SIGNATURE_IMAGES_LIMIT)
    throw new Error('Use up to four images, totaling no more than 256 KiB.')
}
