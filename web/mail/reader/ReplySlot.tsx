/*
 * Chooses the reply field by mailbox: live messages get the quick reply box unless they are
 * editable drafts, and sample messages get an editor once a reply is open.
 */
import type { MailMessage } from '../../api/message.ts'
import { SampleReplyEditor } from '../sample/SampleReplyEditor.tsx'
import { useMail } from '../use-mail.ts'
import { QuickReplyBox } from './QuickReplyBox.tsx'
import './reply-slot.css'

/** The reply field under the open message. */
export function ReplySlot({ message }: { message: MailMessage }) {
  const live = useMail((mail) => mail.live)
  const sampleReply = useMail((mail) => mail.replyOpen)
  return (
    <div className="reply-slot">
      {live && !message.editableDraft && <QuickReplyBox message={message} />}
      {!live && sampleReply && <SampleReplyEditor message={message} />}
    </div>
  )
}
