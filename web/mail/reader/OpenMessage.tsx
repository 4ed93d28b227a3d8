import { type Ref, useLayoutEffect, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { shownMessageMark } from '../../api/unshown-message.ts'
import { markWhilePainted } from '../../lib/crash-marks.ts'
import { CLASS } from '../../ui/class-names.ts'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { shownScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { liesInRole } from '../mailboxes.ts'
import { useMail } from '../use-mail.ts'
import { MessageBodyView } from './MessageBodyView.tsx'
import { type HeaderState, MessageHeader } from './MessageHeader.tsx'
import { ReaderAttachments } from './ReaderAttachments.tsx'
import { ReplySlot } from './ReplySlot.tsx'
import { SampleBody } from './SampleBody.tsx'
import './message-body.css'

const MailMeetings = lazyPart(
  () => import('./meetings/MailMeetings.tsx').then((part) => part.MailMeetings),
  'Loading meeting...',
)

interface OpenMessageProps {
  message: MailMessage
  header: HeaderState
  onHeader(header: HeaderState): void
  detailsToggle: Ref<HTMLButtonElement>
  toolsSlot: HTMLElement | null
}

export function OpenMessage({ message, header, onHeader, detailsToggle, toolsSlot }: OpenMessageProps) {
  const source = useSource()
  // Already what is done before anything shows can go wrong.
  const [painted] = useState(() => markWhilePainted(shownMessageMark(source, message.id), () => true))
  useLayoutEffect(() => painted, [painted])
  return (
    <article className={`${CLASS.reading} animate`}>
      <MessageHeader message={message} shown={header} onShow={onHeader} detailsToggle={detailsToggle} />
      <Letter message={message} toolsSlot={toolsSlot} />
      <ReplySlot message={message} />
    </article>
  )
}

function Letter({ message, toolsSlot }: { message: MailMessage; toolsSlot: HTMLElement | null }) {
  const live = useMail((mail) => mail.live)
  const scope = shownScope(useSource())
  const key = `${scope}:${message.id}`
  return (
    <div className="letter">
      {message.calendarParts?.length ? <MailMeetings key={`meetings ${key}`} message={message} /> : null}
      {live ? <MessageBodyView message={message} toolsSlot={toolsSlot} /> : <SampleBody message={message} />}
      <ReaderAttachments key={key} />
      {message.isDraft && <DraftAction message={message} />}
    </div>
  )
}

/** What has been thrown away is neither edited nor sent before it is put back. */
function DraftAction({ message }: { message: MailMessage }) {
  const { canRoleMove, moveToRole, replyEnabled, editDraft, respond, mailboxes } = useMail()
  const isThrownAway = liesInRole('trash', message, mailboxes)
  if (!(isThrownAway ? canRoleMove('drafts', message) : replyEnabled)) return null
  const [text, run] = isThrownAway
    ? ['Put back into Drafts', () => void moveToRole('drafts')]
    : message.editableDraft
      ? ['Edit draft', editDraft]
      : ['Edit a copy', () => respond('copy')]
  return (
    <button type="button" className="primary" onClick={run}>
      {text}
    </button>
  )
}
