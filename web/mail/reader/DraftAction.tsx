import type { MailMessage } from '../../api/message.ts'
import { isInRole } from '../mailboxes.ts'
import { useMail } from '../use-mail.ts'

/**
 * Edits a draft, or a copy if it was written in another program or is in a colleague's folder. A draft in the trash has
 * to be restored first.
 */
export function DraftAction({ message }: { message: MailMessage }) {
  const { canRoleMove, moveToRole, draftsEnabled, editDraft, respond, mailboxes } = useMail()
  const isInTrash = isInRole('trash', message, mailboxes)
  if (!(isInTrash ? canRoleMove('drafts', message) : draftsEnabled)) return null
  const [text, run] = isInTrash
    ? ['Move back to Drafts', () => void moveToRole('drafts')]
    : message.editableDraft && isInRole('drafts', message, mailboxes)
      ? ['Edit draft', editDraft]
      : ['Edit a copy', () => respond('copy')]
  return (
    <button type="button" className="primary" onClick={run}>
      {text}
    </button>
  )
}
