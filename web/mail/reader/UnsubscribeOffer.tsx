/*
 * Offers a button to unsubscribe from the sender of a message, or renders nothing if the message
 * gives no usable way. The first way that applies is taken: a one-click request, then a web page,
 * then an email draft. The component runs it in a task, which supplies the busy state and the
 * error text. A confirmation replaces the button just for the one-click way, because the other two
 * leave the last step to the user.
 */
import { useEffect, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import { parseMailtoUrl } from '../../safe-html/mailto.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useTask } from '../../ui/use-task.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import type { MailController } from '../store/mail-controller.ts'
import { useMail } from '../use-mail.ts'
import './unsubscribe-offer.css'

interface Method {
  title(name: string): string
  /** The web page where the user unsubscribes. */
  web?: string
  run(): unknown
  /** Whether a single request is enough. */
  oneClick?: true
}

export function UnsubscribeOffer({ message }: { message: MailMessage }) {
  const mail = useMail()
  const source = useSource()
  const { busy, error, run } = useTask()
  const [unsubscribed, setUnsubscribed] = useState(false)
  const done = useRef<HTMLParagraphElement>(null)
  const button = useRef<HTMLButtonElement>(null)
  // On success the focused button is replaced by the confirmation, so the focus moves there. After
  // an error it returns to the button only if nothing else has taken it, so a user who has moved
  // on is not pulled back.
  useEffect(() => {
    if (unsubscribed) done.current?.focus({ preventScroll: true })
    // The button was disabled during the request, and has lost the focus.
    else if (error && document.activeElement === document.body) button.current?.focus({ preventScroll: true })
  }, [unsubscribed, error])

  const method = unsubscribeMethod(message, mail, source)
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (!method) return null
  const { host, mailto } = message.unsubscribe!
  const name = host || parseMailtoUrl(mailto ?? '')?.to || message.email || 'this sender'

  if (unsubscribed) {
    return (
      <p ref={done} role="status" tabIndex={-1} className="unsubscribed">
        <Icon name="check" />
        Unsubscribed from {name}. Some senders take a few days to stop.
      </p>
    )
  }
  const press = async () => {
    // The async wrapper turns an error that `run` throws synchronously into a rejection, so the
    // task sees both kinds alike.
    const sent = await run(async () => method.run(), 'The unsubscribe request could not be sent.')
    if (sent && method.oneClick) setUnsubscribed(true)
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        className="unsubscribe-button"
        title={method.title(name)}
        disabled={busy}
        onClick={press}
      >
        <Icon name="mail-x" />
        {busy ? 'Unsubscribing…' : 'Unsubscribe'}
        {method.web && <Icon name="external-link" />}
      </button>
      {error && <p role="alert">{error}</p>}
    </>
  )
}

function unsubscribeMethod({ id, unsubscribe }: MailMessage, mail: MailController, source: MailSource): Method | null {
  const { composeEmailLink, replyEnabled } = mail
  if (!unsubscribe) return null
  const { oneClick, web, mailto } = unsubscribe
  // A source that can't send the request falls through to the web page or the email, even if the
  // message supports one click.
  if (oneClick && source.unsubscribe) {
    return {
      oneClick: true,
      title: (name) =>
        `Unsubscribe from ${name} in one click. Tavro sends one request; no cookies, account details or other mail go with it.`,
      run: () => source.unsubscribe?.(id),
    }
  }
  if (web) {
    return {
      web,
      title: (name) => `Opens ${name} in a new tab to finish unsubscribing.`,
      // With `noopener`, `window.open` returns null even when the tab opens, so the result can't
      // tell whether it was blocked.
      run: () => window.open(web, '_blank', 'noopener,noreferrer'),
    }
  }
  const fields = parseMailtoUrl(mailto ?? '')
  // The draft needs both a link that can be parsed and an account that can send replies; otherwise
  // no button is shown.
  if (!fields || !replyEnabled) return null
  return {
    title: (name) => `Opens a new message to ${name}. Nothing is sent until you press Send.`,
    run: () => composeEmailLink(fields),
  }
}
