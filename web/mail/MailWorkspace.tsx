import { CLASS } from '../ui/class-names.ts'
import { MessageReader } from './reader/MessageReader.tsx'
import { useMail } from './useMail.ts'

/** The list of messages and the open one. */
export function MailWorkspace() {
  const hidden = useMail((mail) => mail.section !== 'mail')
  return (
    <div className={CLASS.mailWorkspace} hidden={hidden}>
      <MessageList />
      <MessageReader />
    </div>
  )
}

function MessageList() {
  const rows = useMail((mail) => mail.rows)
  const selected = useMail((mail) => mail.selected)
  const error = useMail((mail) => mail.error)
  const select = useMail((mail) => mail.select)
  return (
    <section className={CLASS.inboxPane} aria-label="Messages">
      {error && <p role="alert">{error}</p>}
      <div className={`${CLASS.mailList} scroller`}>
        {rows.map(({ id, from, subject, preview }) => (
          <button
            key={id}
            type="button"
            className={id === selected ? `${CLASS.messageRow} selected` : CLASS.messageRow}
            data-scroll-id={id}
            onClick={() => select(id)}
          >
            <span className="row-sender">{from}</span>
            <span className="row-subject">{subject}</span>
            <span className="row-preview">{preview}</span>
          </button>
        ))}
      </div>
    </section>
  )
}
