import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { OfficeLaunch } from '../../../shared/files/office.ts'
import { formatTime } from '../../lib/local-date-time.ts'
import { useServerStart } from '../../lib/server-start.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { shownName } from '../file-texts.ts'
import { hostMessage, type OfficeMessage, parseOfficeMessage } from './office-messages.ts'
import { SaveCopyDialog } from './SaveCopyDialog.tsx'
import './open-document.css'

const LOADING = {
  waiting: 'Waiting for the editor to report ready.',
  slow: 'The editor has not reported ready. If the document is visible, you can keep working; otherwise close and reopen it.',
  ready: 'Document loaded.',
  failed: 'The editor could not load this document. Check its message above, then close and reopen it.',
}
const SLOW = 30_000

/** Milliseconds before the end in which the user is told of it. */
const LAST_MINUTES = 15 * 60_000
const RESTARTED =
  'Tavro was restarted, and saves no more from here. Copy what you have written since the last save, then close and reopen the document.'

const COPYING = {
  requested: 'Copy requested. Wait for the editor to finish saving before closing.',
  unconfirmed:
    'The copy has not been confirmed. Check Files and the editor, then close and reopen the document before requesting another copy.',
  failed:
    'The editor reported a save problem. Check its message and Files, then close and reopen the document before requesting another copy.',
  saved: 'The editor reports that the copy was saved.',
}
const COPY_UNCONFIRMED = 45_000

/** Slides are shown on the whole screen, and text is copied with the editor's own buttons. */
const EXPECTED = ['fullscreen', 'clipboard-read', 'clipboard-write']

interface OpenDocumentProps {
  launch: OfficeLaunch
  name: string
  label: string
  frameName: string
  onClose(): void
}

/** A document in the editor's own page. That one has the user's text: its frame stays as it is until the user closes it. */
export function OpenDocument({ launch, name, label, frameName, onClose }: OpenDocumentProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const [title, setTitle] = useState(name)
  const [loading, setLoading] = useState<keyof typeof LOADING>('waiting')
  const [copying, setCopying] = useState<keyof typeof COPYING>()
  const [isNaming, setNaming] = useState(false)
  const [isClosing, setClosing] = useState(false)
  const isEditing = launch.action === 'edit'
  const start = useServerStart()
  const [openedAt] = useState(start)
  const [left] = useState(() => launch.accessTokenExpires - LAST_MINUTES - Date.now())
  const [isEnding, setEnding] = useState(false)
  const { origin } = new URL(launch.url)
  /** Another one could get the answer to the first. */
  const isCopyOpen = copying !== undefined && copying !== 'saved'

  const tell = (message: string) => frame.current?.contentWindow?.postMessage(message, origin)
  const greet = useEffectEvent(() => tell(hostMessage('Host_PostmessageReady')))
  const close = () => (isEditing ? setClosing(true) : onClose())
  const hear = useEffectEvent((message: OfficeMessage) => {
    if (message === 'frame') greet()
    else if (message === 'ready' || message === 'failed') setLoading(message)
    else if (message === 'close') close()
    else if (message === 'save-as') isEditing && !isCopyOpen && setNaming(true)
    else if (!isCopyOpen) return
    else if (!message.success) setCopying('failed')
    else if (message.name) {
      setCopying('saved')
      setTitle(shownName(message))
    }
  })
  useEffect(() => {
    const end = new AbortController()
    const { signal } = end
    const element = frame.current!
    const message = (event: MessageEvent) => {
      const heard = parseOfficeMessage(event, element.contentWindow, origin)
      if (heard) hear(heard)
    }
    element.addEventListener('load', () => greet(), { signal })
    window.addEventListener('message', message, { signal })
    return () => end.abort()
  }, [origin])
  useAfter(SLOW, loading === 'waiting', () => setLoading('slow'))
  useAfter(left, isEditing && !isEnding, () => setEnding(true))
  useAfter(COPY_UNCONFIRMED, copying === 'requested', () => setCopying('unconfirmed'))

  const ending =
    start !== openedAt
      ? RESTARTED
      : `Changes can be saved here until ${formatTime(launch.accessTokenExpires)}. Save before then, then close and reopen the document.`
  const requestCopy = (copy: string) => {
    setNaming(false)
    setCopying('requested')
    tell(hostMessage('Action_SaveAs', { Filename: copy, Notify: true }))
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
            {isEditing && (isEnding || start !== openedAt) && <Alert>{ending}</Alert>}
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
          allow={EXPECTED.map((feature) => `${feature} ${origin}`).join('; ')}
          // What it opens in a tab of its own, such as a PDF, is shown there without these limits.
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

function useAfter(delay: number, isWaiting: boolean, act: () => void): void {
  const end = useEffectEvent(act)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => end(), delay)
    return () => clearTimeout(timer)
  }, [delay, isWaiting])
}
