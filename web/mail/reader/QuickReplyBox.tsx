import { type KeyboardEvent, useCallback, useEffect, useId, useRef, useState, useSyncExternalStore } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { isComposing } from '../../lib/is-composing.ts'
import { keepMailboxOpen } from '../../lib/unsaved-work.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { keepFocusInText } from '../../ui/keep-focus-in-text.ts'
import { pasteRaisedDigits } from '../../ui/paste-raised-digits.ts'
import { useUnsavedWork } from '../../ui/use-unsaved-work.ts'
import { currentScope } from '../../workspace/account.ts'
import { isInSentFolder, isSentMessage } from '../../workspace/is-sent-message.ts'
import { useSource, useWorkspace, useWritingOptions } from '../../workspace/use-workspace.ts'
import {
  clearQuickReplyDraft,
  onQuickReplyChange,
  quickReplyKey,
  readQuickReplyDraft,
  writeQuickReplyDraft,
} from '../quick-replies.ts'
import { readingPreferences, readQuickReplyEnabled } from '../reading-preferences.ts'
import { useMail } from '../use-mail.ts'
import { focusReader } from '../workspace-focus.ts'

/** A field for a quick reply under the message. The composer takes over the text to send or edit it. */
export function QuickReplyBox({ message }: { message: MailMessage }) {
  const scope = useMail((mail) => mail.imageScope ?? '')
  const allowed = useMail((mail) => mail.replyEnabled) && !message.isDraft
  const isEnabled = useSyncExternalStore(readingPreferences.subscribe, () => readQuickReplyEnabled(scope))
  if (!scope || !allowed || !isEnabled) return null
  return <QuickReply key={`${scope}:${message.id}`} message={message} scope={scope} />
}

function QuickReply({ message, scope }: { message: MailMessage; scope: string }) {
  const replyKey = quickReplyKey(scope, message)
  const viewScope = currentScope(useSource())
  const [body, setBody] = useState(() => readQuickReplyDraft(replyKey))
  const [isActive, setIsActive] = useState(false)
  const open = isActive || body !== ''
  const busy = useMail((mail) => mail.actionBusy)
  const { navigation } = useWorkspace()
  const composing = useStore(navigation, ({ isComposing }) => isComposing)
  const disabled = busy || composing
  const respond = useMail((mail) => mail.respond)
  const reader = useMail((mail) => mail.readerScroll)
  const field = useRef<HTMLTextAreaElement>(null)
  const box = useRef<HTMLFieldSetElement>(null)
  const hint = useId()
  const sender = useReplyRecipient(message)
  const isBlank = !body.trim()
  // While the user is typing, nothing may reload the message. Without the field, the keys would be shortcuts.
  useUnsavedWork(isActive && !isBlank)
  useEffect(() => (isBlank ? undefined : keepMailboxOpen()), [isBlank])

  useEffect(() => {
    return onQuickReplyChange(() => {
      setBody(readQuickReplyDraft(replyKey))
      if (document.activeElement !== field.current) setIsActive(false)
    })
  }, [replyKey])

  // The field grows downward, usually out of the visible part. Then the keyboard of a phone covers its buttons. It only
  // moves when somebody types. Otherwise, the second click of a double click on a word would hit "Send".
  const show = useCallback(() => box.current?.scrollIntoView({ block: 'nearest' }), [])
  useEffect(() => {
    if (!isActive) return
    window.addEventListener('resize', show)
    return () => window.removeEventListener('resize', show)
  }, [isActive, show])

  // After a reply was sent, Chromium ignores what is typed until the caret is set.
  useEffect(() => {
    const { current } = field
    if (!disabled && current && document.activeElement === current) current.selectionStart = current.value.length
  }, [disabled])

  const write = (text: string) => {
    show()
    setBody(text)
    writeQuickReplyDraft(replyKey, { scope, viewScope, message, body: text })
  }
  const openComposer = (send: boolean) => {
    if (!disabled && !(send && isBlank)) respond('reply', { body, send, onTaken: () => clearQuickReplyDraft(replyKey) })
  }
  const keyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault()
      openComposer(true)
    } else if (event.key === 'Escape') {
      // Otherwise, Escape would also close the message.
      event.preventDefault()
      if (reader.current) focusReader(reader.current)
    }
  }
  return (
    <fieldset
      ref={box}
      className="quick-reply"
      aria-label="Quick reply"
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) setIsActive(false)
      }}
      // The field moves when it opens, so the second click of a slow double click hits the hint.
      onMouseDown={keepFocusInText}
    >
      <textarea
        ref={field}
        dir="auto"
        aria-label={`Quick reply to ${sender}`}
        aria-describedby={open ? hint : undefined}
        placeholder={`Reply to ${sender}…`}
        rows={open ? 4 : 1}
        maxLength={100_000}
        value={body}
        // Not disabled, since it would lose the focus. Then the next words would be shortcuts.
        readOnly={disabled}
        onFocus={() => setIsActive(true)}
        onChange={(event) => write(event.target.value)}
        onPaste={pasteRaisedDigits}
        onKeyDown={keyDown}
      />
      {open && (
        <footer>
          <button type="button" className="primary" disabled={disabled || isBlank} onClick={() => openComposer(true)}>
            <Icon name="send" />
            Send
          </button>
          <button
            type="button"
            className="quiet quick-reply-expand"
            disabled={disabled}
            onClick={() => openComposer(false)}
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

/** The recipient of a reply: the sender or the Reply-To addresses or, for the user's own messages, their recipients. */
function useReplyRecipient(message: MailMessage): string {
  const { from, email, addresses, origin } = message
  const options = useWritingOptions()
  const senders = origin?.senders ?? options?.identities ?? []
  // The user's groups are other people, unless the message was sent in their name.
  const own = senders.filter((sender) => !sender.isGroup || sender.email.toLowerCase() === email.toLowerCase())
  const ownAddresses = new Set(own.map((sender) => sender.email.toLowerCase()))
  const sentMailbox = options?.sentMailbox
  if (isSentMessage(message, { sentMailbox, identities: senders })) ownAddresses.add(email.toLowerCase())
  const others = (list: string[]) => list.filter((address) => !ownAddresses.has(address.toLowerCase()))
  const hasReplyTo = addresses.replyTo.length > 0 && !isInSentFolder(message, sentMailbox)
  const writers = others(hasReplyTo ? addresses.replyTo : [email])
  const [first, ...more] = writers.length > 0 ? writers : others(addresses.to)
  if (first && more.length > 0) return `${first} and ${more.length} more`
  return first && first.toLowerCase() !== email.toLowerCase() ? first : from || email || 'sender'
}
