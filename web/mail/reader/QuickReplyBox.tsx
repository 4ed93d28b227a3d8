import { type KeyboardEvent, useEffect, useId, useRef, useState, useSyncExternalStore } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useWorkspace, useWritingOptions } from '../../workspace/use-workspace.ts'
import {
  clearQuickReplyDraft,
  onQuickReplyChange,
  quickReplyKey,
  readQuickReplyDraft,
  writeQuickReplyDraft,
} from '../quick-replies.ts'
import { readingPreferences, readQuickReplyEnabled } from '../reading-preferences.ts'
import { useMail } from '../use-mail.ts'

/** A reply that is begun under the message; the composer takes it over to send it or to go on with it. */
export function QuickReplyBox({ message }: { message: MailMessage }) {
  const scope = useMail((mail) => mail.imageScope ?? '')
  const allowed = useMail((mail) => mail.replyEnabled) && !message.isDraft
  const wanted = useSyncExternalStore(readingPreferences.subscribe, () => readQuickReplyEnabled(scope))
  if (!scope || !allowed || !wanted) return null
  return <QuickReply key={`${scope}:${message.id}`} message={message} scope={scope} />
}

function QuickReply({ message, scope }: { message: MailMessage; scope: string }) {
  const replyKey = quickReplyKey(scope, message.id)
  const [body, setBody] = useState(() => readQuickReplyDraft(replyKey))
  const [entered, setEntered] = useState(false)
  const open = entered || body !== ''
  const busy = useMail((mail) => mail.actionBusy)
  const composing = useStore(useWorkspace().navigation, (navigation) => navigation.composing)
  const disabled = busy || composing
  const respond = useMail((mail) => mail.respond)
  const field = useRef<HTMLTextAreaElement>(null)
  const box = useRef<HTMLFieldSetElement>(null)
  const hint = useId()
  const sender = useAnswered(message)
  const blank = !body.trim()

  useEffect(() => {
    return onQuickReplyChange(() => {
      setBody(readQuickReplyDraft(replyKey))
      if (document.activeElement !== field.current) setEntered(false)
    })
  }, [replyKey])

  // It grows downwards, mostly out of sight.
  useEffect(() => {
    if (entered) box.current?.scrollIntoView({ block: 'nearest' })
  }, [entered])

  const write = (text: string) => {
    setBody(text)
    writeQuickReplyDraft(replyKey, scope, text)
  }
  const handOver = (send: boolean) => {
    if (!disabled && !(send && blank)) respond('reply', { body, send, taken: () => clearQuickReplyDraft(replyKey) })
  }
  const keyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault()
      handOver(true)
    } else if (event.key === 'Escape') {
      // The page's own Escape would close the message.
      event.preventDefault()
      field.current?.blur()
    }
  }
  return (
    <fieldset
      ref={box}
      className="quick-reply"
      aria-label="Quick reply"
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) setEntered(false)
      }}
    >
      <textarea
        ref={field}
        aria-label={`Quick reply to ${sender}`}
        aria-describedby={open ? hint : undefined}
        placeholder={`Reply to ${sender}…`}
        rows={open ? 4 : 1}
        maxLength={100_000}
        value={body}
        disabled={disabled}
        onFocus={() => setEntered(true)}
        // It may still have the focus from before it was disabled.
        onClick={() => setEntered(true)}
        onChange={(event) => write(event.target.value)}
        onKeyDown={keyDown}
      />
      {open && (
        <footer>
          <button type="button" className="primary" disabled={disabled || blank} onClick={() => handOver(true)}>
            <Icon name="send" />
            Send
          </button>
          <button
            type="button"
            className="quiet quick-reply-expand"
            disabled={disabled}
            onClick={() => handOver(false)}
          >
            <Icon name="maximize-2" />
            Open in editor
          </button>
          <span id={hint}>Ctrl+Enter sends. Your signature and the quoted message are added.</span>
        </footer>
      )}
    </fieldset>
  )
}

/** Whom an answer goes to: the sender, unless the letter names others; under one's own letter those whom it was for. */
function useAnswered({ from, email, addresses }: MailMessage): string {
  const own = new Set(useWritingOptions()?.identities.map((identity) => identity.email.toLowerCase()))
  const others = (list: string[]) => list.filter((address) => !own.has(address.toLowerCase()))
  const writers = others(addresses.replyTo.length > 0 ? addresses.replyTo : [email])
  const [first, ...more] = writers.length > 0 ? writers : others(addresses.to)
  if (first && more.length > 0) return `${first} and ${more.length} more`
  return first && first.toLowerCase() !== email.toLowerCase() ? first : from || email || 'sender'
}
