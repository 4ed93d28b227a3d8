/*
 * Draws the bottom row of the composer dialog: the status line, the delivery time and the buttons
 * to save and send. Each part reads the composer state with its own selectors, and the two
 * predicates at the end keep them consistent. A draft whose submission is pending can't be saved,
 * and its send button becomes a check of the send status. A missing record, a running send or work
 * on files disables both buttons.
 */
import { Icon } from '../ui/Icon.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import type { ComposerState } from './composer.ts'
import { DeliveryTime } from './DeliveryTime.tsx'
import { isSaved } from './in-tab-drafts.ts'
import { keepWriting } from './keep-writing.ts'
import { send } from './send-message.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

/**
 * Compared with the status by exact text, so a status worded differently is announced even after
 * an automatic save.
 */
const SAVE_STATUSES = ['Unsaved changes', 'Saving to Drafts…', 'Saved to Drafts']

export function ComposerFooter() {
  const sendingEnabled = useWriting(({ options }) => options?.sendingEnabled === true)
  const hasDraft = useComposerState((state) => state.record !== null)
  const pending = useComposerState(isPending)
  const mayCheck = useWriting(({ source }) => source?.sendStatus !== undefined)
  // Where sending is disabled, a pending draft still gets the button if the source has a send
  // status, because its outcome can then be checked.
  const canSend = sendingEnabled || (pending && mayCheck)
  return (
    <footer className="dialog-foot">
      <ComposerStatus sendingEnabled={sendingEnabled} />
      {hasDraft && sendingEnabled && <DeliveryTime />}
      <SaveButton primary={!sendingEnabled && !pending} />
      {canSend && <SendButton />}
    </footer>
  )
}

function ComposerStatus({ sendingEnabled }: { sendingEnabled: boolean }) {
  const status = useComposerState((state) => state.status)
  const isAutosaved = useComposerState((state) => state.isAutosaved)
  const pending = useComposerState(isPending)
  // Without the name of the file, which can be wider than the footer.
  const fileStatus = useComposerState(({ files: { work } }) => (work?.progress ? 'Uploading…' : work?.status))
  const defaultText = sendingEnabled
    ? 'Drafts save automatically. Send submits the saved message.'
    : 'Drafts save to your mail server. Sending is not enabled yet.'
  // An empty status falls through to the hint for a pending draft, and then to the default text.
  const text = status || (pending ? 'Check send status before editing or sending again.' : defaultText)
  // Screen readers would announce each automatic save, and so interrupt people whenever they stop typing.
  const isSilent = isAutosaved && SAVE_STATUSES.includes(status)
  // Meanwhile, the message can't be sent or closed, and its progress may be out of sight below a long text.
  if (fileStatus) return <StatusLine isSilent>{fileStatus}</StatusLine>
  return <StatusLine isSilent={isSilent}>{text}</StatusLine>
}

function SaveButton({ primary }: { primary: boolean }) {
  const pending = useComposerState(isPending)
  const disabled = useComposerState((state) => state.busy || isBlocked(state)) || pending
  const busy = useComposerState((state) => state.busy)
  // An error alone isn't enough: once the record counts as saved, the label is "Save draft" again.
  const failed = useComposerState(({ error, record }) => error !== '' && record !== null && !isSaved(record))
  return (
    <button type="submit" className={primary ? 'primary' : 'button'} disabled={disabled} onMouseDown={keepWriting}>
      {busy ? 'Saving...' : failed && !pending ? 'Retry save' : 'Save draft'}
    </button>
  )
}

function SendButton() {
  const composer = useComposer()
  const disabled = useComposerState(isBlocked)
  const sending = useComposerState((state) => state.sending)
  const later = useComposerState((state) => state.sendLater)
  // Pending is tested before the chosen time, so a scheduled message with an unknown outcome shows
  // "Check send status" and not "Schedule send".
  const pending = useComposerState(isPending)
  return (
    <button type="button" className="primary" disabled={disabled} onClick={() => send(composer)}>
      <Icon name="send" />
      {sending ? 'Checking...' : pending ? 'Check send status' : later ? 'Schedule send' : 'Send'}
    </button>
  )
}

/**
 * False without a record, too, so callers needn't check for one.
 */
function isPending({ record }: ComposerState): boolean {
  return record?.draft.submissionPending === true
}

/**
 * Work on files blocks for as long as it is set, whether or not it reports progress.
 */
function isBlocked({ record, sending, files }: ComposerState): boolean {
  return !record || sending || files.work !== null
}
