/*
 * Shows the body of a message, either as plain text or as HTML in a frame, together with the tools
 * and notices that belong to it. Trust in the sender, the folder and the reader's choice decide
 * which images may load. These decisions go into buildMessageDocument, and its result goes to
 * MessageFrame. The frame reports back whether the content is wide and which images failed, and
 * that makes the fit tool and the failure notice appear. Remote and embedded images follow
 * separate rules, because only remote ones can tell the sender something.
 */
import { type CSSProperties, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { MailMessage } from '../../api/message.ts'
import { listedMessageCrashId } from '../../api/message-display-error.ts'
import type { FailedImages } from '../../safe-html/frame-layout.ts'
import { MessageFrame } from '../../safe-html/MessageFrame.tsx'
import { buildMessageDocument, hasRemoteImages } from '../../safe-html/message-document.ts'
import { relayFrameContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { accountSource } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { isInRole } from '../mailboxes.ts'
import { readPreferPlainText, useReadingPreference } from '../reading-preferences.ts'
import { useMail } from '../use-mail.ts'
import { focusReader } from '../workspace-focus.ts'
import { BodyNotice } from './BodyNotice.tsx'
import { ColorTool, FitTool } from './DisplayTools.tsx'
import { EmbeddedImagesTool, RemainingImages, useImageActions } from './EmbeddedImages.tsx'
import { MessageBar } from './MessageBar.tsx'
import { useMessageTextSize } from './message-text-size.ts'
import { PlainBody } from './PlainBody.tsx'
import { useImageTrust } from './use-image-trust.ts'
import { useInlineImages } from './use-inline-images.ts'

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
  // A message without HTML is shown as plain text, whatever the preference says.
  const showPlainText = useReadingPreference(readPreferPlainText, scope) || !message.html

  const trust = useImageTrust(scope, trustSource)
  // Somebody who forges a trusted sender must not learn that the message was opened.
  const isForged = message.authentication?.verdict === 'failed'
  // A stored permission is about the address alone, so it counts for nothing if the authentication
  // failed.
  const trusted = !isForged && trust.permission(message.email) !== null
  const isJunk = useMail(({ mailboxes }) => isInRole('junk', message, mailboxes))
  // Embedded images don't tell the sender that the message was opened. They are hidden only in junk.
  const embedded = useInlineImages(message, fetchImage, (trusted || !isJunk) && !showPlainText)
  // Undefined means that the reader hasn't chosen yet, so trust decides. A choice of true or false
  // wins over it: for an unknown sender, true shows the images of this message without saving a
  // permission.
  const [remoteChoice, setRemoteChoice] = useState<boolean>()
  const { error: trustError, run, setError: setTrustError } = useTask()
  const remoteImages = remoteChoice ?? trusted

  const [originalColors, setOriginalColors] = useState(false)
  const [fit, setFit] = useState(true)
  // Set by the frame. The fit tool is offered only for content that is too wide, as it would
  // change nothing otherwise.
  const [wide, setWide] = useState(false)
  // Used as the key of the frame. Counting it up makes React replace the frame, so the failed
  // images are requested again although the document is the same.
  const [attempt, setAttempt] = useState(0)
  const [failed, setFailed] = useState(NO_FAILURES)

  const html = message.html ?? ''
  const { images } = embedded
  const imageActions = useImageActions(message, images)
  // Built again only if one of these values changes, so that other renders, such as one after a
  // failure report, don't hand the frame a new document.
  const frameDocument = useMemo(
    () => (showPlainText ? '' : buildMessageDocument(html, images, remoteImages, originalColors, textSize)),
    [showPlainText, html, images, remoteImages, originalColors, textSize],
  )
  // Looks at the original HTML, not at the built document, so the bar stays available after the
  // images were shown and can hide them again.
  const offersRemote = useMemo(() => !showPlainText && hasRemoteImages(html), [showPlainText, html])

  /** Focuses the message after the focused button has disappeared. */
  const focusMessage = () => {
    if (reader.current) focusReader(reader.current)
  }
  const alwaysShow = () => {
    // Comes before saving, because the pressed button is disabled or disappears with its bar as
    // soon as the sender is trusted.
    focusMessage()
    run(async () => {
      await trust.change('sender', message.email, true)
      // Drops the choice for this message, so that the new permission decides from here on. If
      // saving fails, this line isn't reached and the earlier choice stays.
      setRemoteChoice(undefined)
    }, 'Image permissions could not be saved.')
  }
  // Synced permissions may be read-only, and in other modes, such as unavailable, there is nowhere
  // to save one. The button is disabled then.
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
        <MessageBar>
          <p>Image permissions could not be checked.</p>
          <button
            type="button"
            onClick={() => {
              // Removes an earlier error, so that it doesn't stay on the screen while the
              // permissions are checked again.
              setTrustError('')
              trust.refresh()
            }}
          >
            Retry permissions
          </button>
        </MessageBar>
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

/**
 * Can stand below the component that uses it, because it is read during rendering, when the whole
 * module has already run.
 */
const IMAGES_HIDDEN = 'Loading images may let the sender know you opened this email.'

/**
 * The outer count is the total, while the count inside the list belongs to one host and shadows
 * it. With 2 failures on one host and 1 on another, the notice says "3 images were" and lists the
 * hosts with 2 and 1. Hosts serve as keys, so each may be listed only once.
 */
function FailedImagesNotice({ failed: { count, hosts }, onRetry }: { failed: FailedImages; onRetry(): void }) {
  return (
    <MessageBar>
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
    </MessageBar>
  )
}
