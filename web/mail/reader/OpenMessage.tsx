/*
 * Puts an opened message together from its header, content and reply slot. A crash watch covers
 * the time from before the first render until the component is unmounted. The content switches
 * between live and sample bodies and adds meetings, attachments and the draft action where they
 * apply.
 */
import { type Ref, useLayoutEffect, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { listedMessageCrashId } from '../../api/message-display-error.ts'
import { watchWhilePainted } from '../../lib/crash-detection.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { CLASS } from '../../ui/class-names.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { useCaretRemoval } from '../../ui/use-caret-removal.ts'
import { currentScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { DraftAction } from './DraftAction.tsx'
import { MessageBodyView } from './MessageBodyView.tsx'
import { type HeaderState, MessageHeader } from './MessageHeader.tsx'
import { ReaderAttachments } from './ReaderAttachments.tsx'
import { ReplySlot } from './ReplySlot.tsx'
import { SampleBody } from './SampleBody.tsx'
import './message-body.css'

/**
 * The meeting view is rendered only after Temporal has loaded as well.
 */
const MailMeetings = lazyComponent(async () => {
  const [module] = await Promise.all([import('./meetings/MailMeetings.tsx'), loadTemporal()])
  return module.MailMeetings
}, 'Loading meeting...')

interface OpenMessageProps {
  message: MailMessage
  header: HeaderState
  onHeader(header: HeaderState): void
  detailsToggle: Ref<HTMLButtonElement>
  toolsSlot: HTMLElement | null
}

export function OpenMessage({ message, header, onHeader, detailsToggle, toolsSlot }: OpenMessageProps) {
  const source = useSource()
  // Starts before the first render, which can already crash the page.
  const [stopWatching] = useState(() => watchWhilePainted(listedMessageCrashId(source, message.id), () => true))
  // Returns `stopWatching` as the cleanup, so the watch ends on unmount. It is created once per
  // mount with the id of that moment, so another message needs a new mount, which the key in
  // MessageReader provides.
  useLayoutEffect(() => stopWatching, [stopWatching])
  const article = useRef<HTMLElement>(null)
  useCaretRemoval(article)
  return (
    <article ref={article} className={`${CLASS.reading} animate`}>
      <MessageHeader message={message} expanded={header} onExpand={onHeader} detailsToggle={detailsToggle} />
      <MessageContent message={message} toolsSlot={toolsSlot} />
      <ReplySlot message={message} />
    </article>
  )
}

function MessageContent({ message, toolsSlot }: { message: MailMessage; toolsSlot: HTMLElement | null }) {
  const live = useMail((mail) => mail.live)
  const scope = currentScope(useSource())
  // Includes the scope, since two accounts could use the same message id. A new key discards the
  // state of the meetings and attachments of the previous message.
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
