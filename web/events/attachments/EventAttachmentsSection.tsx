/*
 * Lists an event's attachments and lets the user add or remove files where that is allowed. For a
 * new event, chosen files are only reported to the parent, which keeps them in `pending`. For a
 * saved event, uploads and removals become steps of one runner, which takes them in order and
 * passes each updated event to the parent. The steps share a status line and an error line. While
 * a status is set, the controls are disabled, so they can't start a second run.
 */
import { useState } from 'react'
import type { EventAttachment } from '../../../shared/calendar/calendar.ts'
import type { CalendarResponses } from '../../../shared/calendar/calendar-api.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { FileButton } from '../../ui/FileButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { attachmentSizeLabel, checkFiles } from './event-files.ts'
import './event-attachments.css'

/**
 * Each step below resolves to this complete event, so the parent receives the new attachment list
 * together with the rest.
 */
export type AttachableEvent = CalendarResponses['calendar-event']

interface EventAttachmentsSectionProps {
  source: CalendarSource
  account: string
  /** Undefined for a new event. */
  eventId?: string
  detail?: AttachableEvent
  /** Called when the attachments have changed. The next step waits for the returned promise. */
  onChange?(detail: AttachableEvent): void | Promise<void>
  disabled?: boolean
  /** Files that will be attached when a new event is saved. */
  pending?: File[]
  onPending?(files: File[]): void
  onBusy?(busy: boolean): void
}

/** The attachments of an event. For an existing event, files are attached immediately. */
export function EventAttachmentsSection(props: EventAttachmentsSectionProps) {
  const { source, account, eventId = '', detail, onChange, disabled = false, pending, onPending, onBusy } = props
  const [status, setStatus] = useState('')
  const [error, setError] = useState('')
  const attachments = detail?.attachments ?? []
  // A list of pending files is enough for a new event. Otherwise the event must be writable and
  // have an ID, because the requests address it by that ID.
  const canAttach = pending !== undefined || (detail?.attachmentsWritable === true && eventId !== '')
  // This return has to stay below the state hooks, since React needs the same hooks in the same
  // order on every render.
  if (attachments.length === 0 && !canAttach) return null
  const isBlocked = disabled || status !== ''

  // Steps run one at a time, and the first failure ends the loop. If the second of three files
  // fails, the first stays attached and the third isn't sent.
  const runSteps = async (steps: [status: string, step: () => Promise<AttachableEvent>, errorText: string][]) => {
    // Declared outside the `try`, so that the `catch` can name the step that failed.
    let fallbackError = ''
    onBusy?.(true)
    try {
      for (const [stepStatus, step, stepError] of steps) {
        fallbackError = stepError
        setStatus(stepStatus)
        await onChange?.(await step())
      }
    } catch (error) {
      setError(errorMessage(error, fallbackError))
    } finally {
      // Runs after success and failure alike; otherwise the controls would stay disabled after an
      // error.
      setStatus('')
      onBusy?.(false)
    }
  }
  const attach = (files: File[]) => {
    const { accepted, error: fileError } = checkFiles(files)
    // Replaces the message of an earlier attempt, also with an empty one if no file was rejected.
    // In a mixed selection, the rejected files are named here while the others are still attached.
    setError(fileError)
    if (accepted.length === 0) return
    // An empty array is truthy, so the first file of a new event takes this branch too. The parent
    // gets a new array and `pending` itself isn't modified.
    if (pending) onPending?.([...pending, ...accepted])
    else
      void runSteps(
        accepted.map((file) => [
          `Attaching ${file.name}...`,
          () => source.addAttachment(account, eventId, file),
          `${file.name} could not be attached.`,
        ]),
      )
  }
  // Uses the same runner with a single step, because a removal also resolves to the updated event.
  const remove = ({ id, name }: EventAttachment) => {
    setError('')
    const step = () => source.removeAttachment(account, eventId, id)
    void runSteps([[`Removing ${name}...`, step, 'The attachment could not be removed.']])
  }
  return (
    <section className="event-attachments" aria-label="Attachments">
      <h3>Attachments</h3>
      <ul>
        {attachments.map((attachment) => (
          <li key={attachment.id}>
            <AttachmentLink attachment={attachment} href={source.attachmentUrl(account, eventId, attachment.id)} />
            {canAttach && attachment.managedId && (
              <IconButton
                name="x"
                label={`Remove ${attachment.name}`}
                disabled={isBlocked}
                onClick={() => remove(attachment)}
              />
            )}
          </li>
        ))}
        {pending?.map((file, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same file can be attached twice
          <li key={index}>
            <span className="event-file">
              <Icon name="paperclip" />
              <span dir="auto">{file.name}</span>
              <small>{attachmentSizeLabel(file.size)} · Attaches when you save</small>
            </span>
            <IconButton
              // Replaced after a removal, so that a second click doesn't remove the next file.
              key={pending.length}
              name="x"
              label={`Remove ${file.name}`}
              disabled={isBlocked}
              onClick={() => onPending?.(pending.filter((one) => one !== file))}
            />
          </li>
        ))}
      </ul>
      {status && <StatusLine busy>{status}</StatusLine>}
      <StatusLine error={error} />
      {canAttach && (
        <FileButton label="Choose files to attach" multiple disabled={isBlocked} onFiles={attach}>
          <Icon name="paperclip" />
          Attach file
        </FileButton>
      )}
      {canAttach && !pending && <p className="note">Files save to the event straight away, up to 25 MB each.</p>}
    </section>
  )
}

/**
 * An internal attachment is downloaded from `href` under its own name. Any other opens its own
 * `url` in a new tab.
 */
function AttachmentLink({ attachment, href }: { attachment: EventAttachment; href: string }) {
  const { name, size, internal, url } = attachment
  // Drops an unknown size and the missing "Link" mark. An external file of 1536 bytes shows "2 KB
  // · Link"; an internal one of unknown size shows nothing.
  const facts = [attachmentSizeLabel(size), !internal && 'Link'].filter(Boolean).join(' · ')
  // A null `url` becomes undefined, which leaves the anchor without an `href`, and the title falls
  // back to the name.
  const target = internal
    ? { href, download: name, title: `Download ${name}` }
    : { href: url ?? undefined, target: '_blank', rel: 'noopener noreferrer', title: url || name }
  return (
    <a className="event-file" draggable={false} {...target}>
      <Icon name="paperclip" />
      <span dir="auto">{name}</span>
      {facts && <small>{facts}</small>}
    </a>
  )
}
