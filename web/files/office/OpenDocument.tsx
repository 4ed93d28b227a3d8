/*
 * Hosts the editor's iframe and talks to it through window messages. Incoming messages update the
 * loading state, start closing or naming a copy, or report the result of a copy; outgoing ones
 * announce this page and request the copy. Timers cover an editor that stays silent and a session
 * that is about to end. The form that fills the iframe is submitted elsewhere, after this
 * component has rendered.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { OfficeLaunch } from '../../../shared/files/office.ts'
import { formatTime } from '../../lib/local-date-time.ts'
import { useServerStart } from '../../lib/server-start.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { displayName } from '../file-texts.ts'
import { hostMessage, type OfficeMessage, parseOfficeMessage } from './office-messages.ts'
import { SaveCopyDialog } from './SaveCopyDialog.tsx'
import './open-document.css'

const LOADING = {
  waiting: 'Waiting for the editor to report ready.',
  slow: 'The editor has not reported ready. If the document is visible, you can keep working; otherwise close and reopen it.',
  ready: 'Document loaded.',
  failed: 'The editor could not load this document. Check its message above, then close and reopen it.',
}
/**
 * Not a failure: a 'ready' message that arrives later still replaces the 'slow' text.
 */
const SLOW_AFTER_MS = 30_000

/** How long before the end of the session the user is warned. */
const WARNING_MS = 15 * 60_000
const RESTARTED =
  'Tavro was restarted, so changes can no longer be saved here. Copy what you have written since the last save, then close and reopen the document.'

const COPYING = {
  requested: 'Copy requested. Wait for the editor to finish saving before closing.',
  unconfirmed:
    'The copy has not been confirmed. Check Files and the editor, then close and reopen the document before requesting another copy.',
  failed:
    'The editor reported a save problem. Check its message and Files, then close and reopen the document before requesting another copy.',
  saved: 'The editor reports that the copy was saved.',
}
/**
 * After this time the copy is unconfirmed but still pending, so a late answer is accepted and a
 * second request stays blocked.
 */
const COPY_TIMEOUT_MS = 45_000

/** For presentations in full screen, and for the copy and paste buttons of the editor. */
const ALLOWED_FEATURES = ['fullscreen', 'clipboard-read', 'clipboard-write']

interface OpenDocumentProps {
  launch: OfficeLaunch
  name: string
  label: string
  /**
   * Must equal the target of the submitted form, or the document would not load in this iframe.
   */
  frameName: string
  onClose(): void
}

/**
 * A document in the editor's page. The page contains unsaved text, so the iframe must not be reloaded or replaced until
 * the user closes it.
 */
export function OpenDocument({ launch, name, label, frameName, onClose }: OpenDocumentProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  // Follows the name of a saved copy. The iframe's title and the dialog's label keep the original
  // name.
  const [title, setTitle] = useState(name)
  const [loading, setLoading] = useState<keyof typeof LOADING>('waiting')
  const [copying, setCopying] = useState<keyof typeof COPYING>()
  const [isNaming, setNaming] = useState(false)
  const [isClosing, setClosing] = useState(false)
  const isEditing = launch.action === 'edit'
  const start = useServerStart()
  // State keeps its first value, so this remains the server start seen on opening. If `start`
  // differs later, the server has restarted and the warning appears.
  const [openedAt] = useState(start)
  // Computed once, so that renders don't change the delay and restart the timer. A token with 60
  // minutes left gives 45 minutes. With 10 minutes left the result is negative, which `setTimeout`
  // treats as 0, so the warning appears at once.
  const [warningDelay] = useState(() => launch.accessTokenExpires - WARNING_MS - Date.now())
  const [isNearEnd, setNearEnd] = useState(false)
  // The one origin that messages are sent to and accepted from, and that gets the features in
  // `allow`.
  const { origin } = new URL(launch.url)
  /** Only one copy at a time, since the response doesn't say which request it belongs to. */
  const isCopyPending = copying !== undefined && copying !== 'saved'

  const post = (message: string) => frame.current?.contentWindow?.postMessage(message, origin)
  const announceHost = useEffectEvent(() => post(hostMessage('Host_PostmessageReady')))
  // The editor's own close message takes this path too, so an edited document always asks first. A
  // viewed one closes directly.
  const close = () => (isEditing ? setClosing(true) : onClose())
  const handleMessage = useEffectEvent((message: OfficeMessage) => {
    // The strings are handled first; what remains is the result of a copy. It is ignored unless
    // one is pending. A success without a name changes nothing, so the copy stays pending until a
    // named result or the timeout.
    if (message === 'frame') announceHost()
    else if (message === 'ready' || message === 'failed') setLoading(message)
    else if (message === 'close') close()
    else if (message === 'save-as') isEditing && !isCopyPending && setNaming(true)
    else if (!isCopyPending) return
    else if (!message.success) setCopying('failed')
    else if (message.name) {
      setCopying('saved')
      setTitle(displayName(message))
    }
  })
  useEffect(() => {
    const abortController = new AbortController()
    const { signal } = abortController
    const element = frame.current!
    const handleEvent = (event: MessageEvent) => {
      // The frame's window and origin are passed along because `window` receives messages from
      // other sources too.
      const parsed = parseOfficeMessage(event, element.contentWindow, origin)
      if (parsed) handleMessage(parsed)
    }
    // The host is announced on each load of the iframe, and again when the editor sends 'frame',
    // so it doesn't matter which side is ready first.
    element.addEventListener('load', () => announceHost(), { signal })
    window.addEventListener('message', handleEvent, { signal })
    // Aborting removes both listeners, since they share the signal.
    return () => abortController.abort()
  }, [origin])
  useDelayed(SLOW_AFTER_MS, loading === 'waiting', () => setLoading('slow'))
  // Stops waiting once the warning is shown. Viewing needs none, as nothing can be saved.
  useDelayed(warningDelay, isEditing && !isNearEnd, () => setNearEnd(true))
  useDelayed(COPY_TIMEOUT_MS, copying === 'requested', () => setCopying('unconfirmed'))

  const endWarning =
    start !== openedAt
      ? RESTARTED
      : `Changes can be saved here until ${formatTime(launch.accessTokenExpires)}. Save them before that, then close and reopen the document.`
  // Setting 'requested' starts the timeout and blocks further copies. `Notify` asks the editor to
  // report the result, which `handleMessage` waits for.
  const requestCopy = (copy: string) => {
    setNaming(false)
    setCopying('requested')
    post(hostMessage('Action_SaveAs', { Filename: copy, Notify: true }))
  }
  return (
    <>
      <Dialog
        area="DOCUMENT WORKSPACE"
        title={title}
        label={label}
        closeLabel="Close document editor"
        className="open-document"
        hasUnsavedWork={isEditing}
        onClose={close}
        footer={
          <>
            {isEditing && (isNearEnd || start !== openedAt) && <Alert>{endWarning}</Alert>}
            <StatusLine>{LOADING[loading]}</StatusLine>
            <p className="note">Use the editor’s save status to confirm your changes before closing.</p>
            <StatusLine>{copying && COPYING[copying]}</StatusLine>
          </>
        }
      >
        <iframe
          ref={frame}
          data-autofocus
          name={frameName}
          title={`Document: ${name}`}
          referrerPolicy="no-referrer"
          allow={ALLOWED_FEATURES.map((feature) => `${feature} ${origin}`).join('; ')}
          // Without the last value, pages that the editor opens in a new tab, such as a PDF, would have the same
          // limits.
          sandbox="allow-scripts allow-same-origin allow-forms allow-downloads allow-modals allow-popups allow-popups-to-escape-sandbox"
        />
        {isClosing && (
          <Confirmation
            label="Close this document?"
            question={
              <>
                <strong>Close this document?</strong> Confirm the editor has finished saving your changes.
              </>
            }
          >
            <button type="button" onClick={() => setClosing(false)}>
              Keep editing
            </button>
            <button type="button" className="danger" onClick={onClose}>
              Close document
            </button>
          </Confirmation>
        )}
      </Dialog>
      {isNaming && <SaveCopyDialog title={title} onSave={requestCopy} onClose={() => setNaming(false)} />}
    </>
  )
}

/**
 * Runs `act` once after the delay, unless `isWaiting` turns false or the component unmounts first.
 * Callers pass a new function on each render; the effect event calls the latest one without
 * restarting the timer.
 */
function useDelayed(delay: number, isWaiting: boolean, act: () => void): void {
  const runAction = useEffectEvent(act)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => runAction(), delay)
    return () => clearTimeout(timer)
  }, [delay, isWaiting])
}
