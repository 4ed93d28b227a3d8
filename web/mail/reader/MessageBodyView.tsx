import { type CSSProperties, Fragment, type ReactNode, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { MailMessage } from '../../api/message.ts'
import { listedMessageCrashId } from '../../api/message-display-error.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { DOWNLOAD_STARTED } from '../../lib/start-download.ts'
import type { FailedImages } from '../../safe-html/frame-layout.ts'
import { linkifyText } from '../../safe-html/linkify-text.tsx'
import { MessageFrame } from '../../safe-html/MessageFrame.tsx'
import { buildMessageDocument, hasRemoteImages } from '../../safe-html/message-document.ts'
import { parseQuotations, type QuotedText } from '../../safe-html/quotations.ts'
import { type ContextMenuAction, relayFrameContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useDownload } from '../../ui/use-download.ts'
import { useTask } from '../../ui/use-task.ts'
import { accountSource } from '../../workspace/account.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { isInRole } from '../mailboxes.ts'
import { readPreferPlainText, useReadingPreference } from '../reading-preferences.ts'
import { useMail } from '../use-mail.ts'
import { focusReader } from '../workspace-focus.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'
import { useMessageTextSize } from './message-text-size.ts'
import { useImageTrust } from './use-image-trust.ts'
import { type EmbeddedImages, useInlineImages } from './use-inline-images.ts'

interface MessageBodyViewProps {
  message: MailMessage
  /** The element in the toolbar where the display tools are rendered. */
  toolsSlot?: Element | null
}

const NO_FAILURES: FailedImages = { count: 0, hosts: [] }

/** The body of a message. Each message gets its own view. */
export function MessageBodyView({ message, toolsSlot }: MessageBodyViewProps) {
  const source = useSource()
  const scope = useMail((mail) => mail.imageScope)
  const trustSource = accountSource(source, scope)?.imageTrust
  const fetchImage = source.inlineImage
  const compose = useMail((mail) => mail.composeEmailLink)
  const reader = useMail((mail) => mail.readerScroll)
  const [textSize] = useMessageTextSize()
  const showPlainText = useReadingPreference(readPreferPlainText, scope) || !message.html

  const trust = useImageTrust(scope, trustSource)
  // Somebody who forges a trusted sender must not learn that the message was opened.
  const isForged = message.authentication?.verdict === 'failed'
  const trusted = !isForged && trust.permission(message.email) !== null
  const isJunk = useMail(({ mailboxes }) => isInRole('junk', message, mailboxes))
  // Embedded images don't tell the sender that the message was opened. They are hidden only in junk.
  const embedded = useInlineImages(message, fetchImage, (trusted || !isJunk) && !showPlainText)
  const [remoteChoice, setRemoteChoice] = useState<boolean>()
  const { error: trustError, run, setError: setTrustError } = useTask()
  const remoteImages = remoteChoice ?? trusted

  const [originalColors, setOriginalColors] = useState(false)
  const [fit, setFit] = useState(true)
  const [wide, setWide] = useState(false)
  const [attempt, setAttempt] = useState(0)
  const [failed, setFailed] = useState(NO_FAILURES)

  const html = message.html ?? ''
  const { images } = embedded
  const imageActions = useImageActions(message, images)
  const frameDocument = useMemo(
    () => (showPlainText ? '' : buildMessageDocument(html, images, remoteImages, originalColors, textSize)),
    [showPlainText, html, images, remoteImages, originalColors, textSize],
  )
  const offersRemote = useMemo(() => !showPlainText && hasRemoteImages(html), [showPlainText, html])

  /** Focuses the message after the focused button has disappeared. */
  const focusMessage = () => {
    if (reader.current) focusReader(reader.current)
  }
  const alwaysShow = () => {
    focusMessage()
    run(async () => {
      await trust.change('sender', message.email, true)
      setRemoteChoice(undefined)
    }, 'Image permissions could not be saved.')
  }
  const canSavePermission = trust.mode === 'local' || (trust.mode === 'synced' && trust.writable)
  const tools = !showPlainText && (
    <fieldset className="message-display-tools" aria-label="Message display">
      <ColorTool original={originalColors} onChange={setOriginalColors} />
      {wide && <FitTool fit={fit} onChange={setFit} />}
      {fetchImage && message.inlineImages.length > 0 && <EmbeddedImagesTool embedded={embedded} />}
    </fieldset>
  )

  return (
    <div className="live-body" style={{ '--message-text-scale': textSize } as CSSProperties}>
      {toolsSlot ? createPortal(tools, toolsSlot) : tools}
      {offersRemote && !trusted && (
        <fieldset className="message-bar" aria-label="Images in this message">
          <Icon name="image" />
          <span title={remoteImages ? 'Shown for this message.' : IMAGES_HIDDEN}>
            {remoteImages ? 'Images shown' : 'Images hidden'}
          </span>
          <button type="button" onClick={() => setRemoteChoice(!remoteImages)}>
            {remoteImages ? 'Hide images' : 'Show images'}
          </button>
          {message.email && !isForged && (
            <button type="button" disabled={trust.busy || !canSavePermission} onClick={alwaysShow}>
              Always show from this sender
            </button>
          )}
        </fieldset>
      )}
      {trust.mode === 'unavailable' && (
        <Bar>
          <p>Image permissions could not be checked.</p>
          <button
            type="button"
            onClick={() => {
              setTrustError('')
              trust.refresh()
            }}
          >
            Retry permissions
          </button>
        </Bar>
      )}
      <StatusLine error={trustError || embedded.error} />
      {!showPlainText && <RemainingImages embedded={embedded} onLoadMore={focusMessage} />}
      {!showPlainText && failed.count > 0 && (
        <FailedImagesNotice failed={failed} onRetry={() => setAttempt(attempt + 1)} />
      )}
      <BodyNotice message={message} />
      {showPlainText ? (
        <PlainBody paragraphs={message.body} compose={compose} />
      ) : (
        <MessageFrame
          key={attempt}
          document={frameDocument}
          crashId={listedMessageCrashId(source, message.id)}
          originalColors={originalColors}
          fit={fit}
          onWide={setWide}
          onFailedImages={setFailed}
          onMailLink={compose}
          onContextMenu={(event, frame) => relayFrameContextMenu(event, frame, imageActions(event.target as Element))}
        />
      )}
    </div>
  )
}

/** Embedded images aren't listed as files, so the context menu offers to download them. */
function useImageActions(
  { id, inlineImages }: MailMessage,
  images: EmbeddedImages['images'],
): (target: Element) => ContextMenuAction[] {
  const prepare = useSource().attachmentDownload
  const { notify } = useWorkspace().notices
  const { busy, start } = useDownload(DOWNLOAD_FAILED)
  const download = async (partId: string) => {
    const started = await start((signal) =>
      prepare!(id, partId, signal).catch((error: unknown) => {
        if (!signal.aborted) notify(errorMessage(error, DOWNLOAD_FAILED), 'nav')
        throw error
      }),
    )
    if (started) notify(DOWNLOAD_STARTED, 'nav')
  }
  return (target) => {
    const source = target.localName === 'img' && target.getAttribute('src')
    const image = source && inlineImages.find(({ cid }) => images.get(cid) === source)
    return image && prepare ? [{ label: 'Download file', disabled: busy, run: () => void download(image.partId) }] : []
  }
}

const DOWNLOAD_FAILED = 'The image could not be downloaded.'
const IMAGES_HIDDEN = 'Loading images may let the sender know you opened this email.'

function Bar({ children }: { children: ReactNode }) {
  return (
    <div className="message-bar" role="status">
      {children}
    </div>
  )
}

function ColorTool({ original, onChange }: { original: boolean; onChange(original: boolean): void }) {
  return (
    <IconButton
      name="contrast"
      label={original ? 'Dark colors' : 'Original colors'}
      title={
        original
          ? 'Dark colors: show this message in the dark reader colors.'
          : "Original colors: the sender's colors on a light background. Remote content stays blocked."
      }
      aria-pressed={original}
      onClick={() => onChange(!original)}
    />
  )
}

function FitTool({ fit, onChange }: { fit: boolean; onChange(fit: boolean): void }) {
  return (
    <IconButton
      name="arrow-left-right"
      label={fit ? 'Actual size' : 'Fit to pane'}
      title={
        fit ? 'Actual size: show wide content at its original size.' : 'Fit to pane: fit wide content to the reader.'
      }
      onClick={() => onChange(!fit)}
    />
  )
}

function EmbeddedImagesTool({ embedded: { images, loading, load, hide } }: { embedded: EmbeddedImages }) {
  const areImagesShown = images.size > 0
  const label = loading ? 'Loading images…' : areImagesShown ? 'Hide embedded images' : 'Show embedded images'
  // Without its images, a message can look broken. If they are hidden, the button has a label instead of just an icon.
  const hasLabel = !areImagesShown && !loading
  return (
    <button
      type="button"
      className={hasLabel ? 'show-embedded' : 'icon-btn'}
      title={label}
      data-action="image"
      aria-label={label}
      aria-pressed={areImagesShown}
      disabled={loading}
      onClick={areImagesShown ? hide : load}
    >
      <Icon name="image" />
      {hasLabel && label}
    </button>
  )
}

function RemainingImages({ embedded, onLoadMore }: { embedded: EmbeddedImages; onLoadMore(): void }) {
  const { images, missing, loading, load } = embedded
  if (!images.size || !missing) return null
  const loadMore = () => {
    onLoadMore()
    load()
  }
  return (
    <Bar>
      <p>
        {missing} embedded {missing === 1 ? 'image' : 'images'} remaining.
      </p>
      <button type="button" disabled={loading} onClick={loadMore}>
        {loading ? 'Loading images…' : 'Load remaining embedded images'}
      </button>
    </Bar>
  )
}

function FailedImagesNotice({ failed: { count, hosts }, onRetry }: { failed: FailedImages; onRetry(): void }) {
  return (
    <Bar>
      <p>{count === 1 ? 'An image was' : `${count} images were`} blocked or unavailable.</p>
      <button type="button" onClick={onRetry}>
        Retry images
      </button>
      <details>
        <summary>Image sources</summary>
        <p>
          Tavro asked for these images and got nothing back. This is usually an ad blocker on your network or device
          stopping the addresses below, not a problem with Tavro. The rest of the message is complete.
        </p>
        <ul>
          {hosts.map(({ host, count }) => (
            <li key={host}>
              {host}: {count} {count === 1 ? 'image' : 'images'}
            </li>
          ))}
        </ul>
      </details>
    </Bar>
  )
}

/** Explains what is missing from the body, and offers to load the rest. */
function BodyNotice({ message }: { message: MailMessage }) {
  const loading = useMail((mail) => mail.bodyLoading)
  const error = useMail((mail) => mail.bodyError)
  const expand = useMail((mail) => mail.expandMessage)
  const cancel = useMail((mail) => mail.cancelBodyLoad)
  const { truncated, expandedPreview, incompleteBody, encodingProblem } = message
  const problems = [
    truncated && (expandedPreview ? BEYOND_PREVIEW : 'This is a shortened preview of a long message.'),
    incompleteBody && 'Some message sections could not be loaded.',
    encodingProblem && 'Some characters could not be decoded correctly.',
    isEncrypted(message) && ENCRYPTED,
  ].filter(Boolean)
  if (!problems.length) return null

  return (
    <>
      <Bar>
        <p>{problems.join(' ')}</p>
        {truncated && !expandedPreview && (
          <button type="button" onClick={loading ? cancel : expand}>
            {loading ? 'Cancel loading' : 'Load more of this message'}
          </button>
        )}
        <DownloadOriginalButton key={message.id} id={message.id} />
      </Bar>
      <StatusLine busy={loading} error={error}>
        {loading && 'Loading more of this message…'}
      </StatusLine>
    </>
  )
}

/** Whether the content is in a single S/MIME or OpenPGP file, for which Tavro has no key. */
function isEncrypted({ html, body, files }: MailMessage): boolean {
  return !html && body.length === 0 && files.some(({ mediaType = '' }) => ENCRYPTED_TYPE.test(mediaType))
}
const ENCRYPTED_TYPE = /^application\/(?:(?:x-)?pkcs7-mime|pgp-encrypted)$/i

const ENCRYPTED =
  'This message is encrypted, or signed in a way that Tavro cannot read. Download it and open it in a mail program that has your key.'
const BEYOND_PREVIEW = 'This message exceeds the larger preview limit. Download the original to read everything.'

interface PlainBodyProps {
  paragraphs: string[]
  compose: Parameters<typeof linkifyText>[0]['compose']
}

function PlainBody({ paragraphs, compose }: PlainBodyProps) {
  const content = useMemo(
    () => paragraphs.map((text) => parseQuotations(text).map((piece, index) => renderQuoted(piece, index, compose))),
    [paragraphs, compose],
  )
  if (!content.length) return <p className="note">No readable body was returned for this message.</p>
  return content.map((text, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the paragraphs of a message never change
    <div key={index} className="plain-email">
      {text}
    </div>
  ))
}

function renderQuoted(piece: QuotedText, key: number, compose: PlainBodyProps['compose']): ReactNode {
  if (typeof piece === 'string') return <Fragment key={key}>{linkifyText({ text: piece, compose })}</Fragment>
  return (
    <blockquote key={key} dir="auto">
      {piece.map((inner, index) => renderQuoted(inner, index, compose))}
    </blockquote>
  )
}
