/*
 * Lists the mailbox's senders with a summary of their settings, and offers to edit or add them.
 * The writing options supply the list and decide whether the row for adding appears. The component
 * changes nothing itself: a press is reported through `onOpen`, with the sender's id when editing.
 * The buttons are disabled while the workspace is busy.
 */
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow } from '../../ui/SettingsRow.tsx'
import { useBusy, useWritingOptions } from '../../workspace/use-workspace.ts'
import { senderName } from '../sender.ts'
import { signatureText } from '../signatures/signature-block.ts'

interface SenderListProps {
  onOpen(dialog: 'sender' | 'add-sender', senderId?: string): void
}

/**
 * Counts characters of the signature's first line; the rest is cut without an ellipsis.
 */
const MAX_PREVIEW_LENGTH = 60

/** The names and addresses that the user can send from. */
export function SenderList({ onOpen }: SenderListProps) {
  // Without writing options the list is empty and no sender can be added.
  const { identities = [], identityCreationEnabled: canAdd = false } = useWritingOptions() ?? {}
  const busy = useBusy()
  return (
    <SettingsBlock title="Senders and signatures" scope={canAdd ? 'server' : undefined}>
      {identities.map((identity) => (
        <div key={identity.id} className="settings-mailbox">
          <Avatar name={identity.name || identity.email}>{(identity.name || identity.email)[0]?.toUpperCase()}</Avatar>
          <span className="settings-label">
            <strong>{senderName(identity)}</strong>
            <small>{senderSummary(identity)}</small>
          </span>
          <button
            type="button"
            className="settings-link"
            aria-label={`Edit ${identity.email}`}
            disabled={busy}
            onClick={() => onOpen('sender', identity.id)}
          >
            Edit
          </button>
        </div>
      ))}
      {canAdd && (
        <SettingsRow label="Add a sender" note="Another name or alias you send as">
          <button type="button" disabled={busy} onClick={() => onOpen('add-sender')}>
            Add sender
          </button>
        </SettingsRow>
      )}
    </SettingsBlock>
  )
}

function senderSummary(identity: SenderIdentity): string {
  // Trimming comes first, so "\n\nAda\nArchitect" gives "Ada" and not an empty line. A blank
  // signature gives an empty first line, which is reported as no signature.
  const [firstLine = ''] = signatureText(identity).trim().split('\n')
  return [
    firstLine ? `Signature: “${firstLine.slice(0, MAX_PREVIEW_LENGTH)}”` : 'No signature',
    identity.replyTo.length ? 'Reply-To set' : 'no Reply-To',
    identity.bcc.length ? 'auto Bcc' : 'no auto Bcc',
  ].join(' · ')
}
