import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import type { MailConversationPage } from '../../api/source.ts'
import { messageOf } from '../../lib/message-of.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import type { MailController } from '../store/record.ts'
import { threadMembersOf } from '../threads.ts'
import { useMail } from '../use-mail.ts'
import { useSentTime } from './use-sent-time.ts'
import './conversation-panel.css'

/** The other messages of the open message's conversation, wherever they lie. */
export function ConversationPanel() {
  const open = useMail((mail) => mail.known?.threadId)
  const available = useSource().conversation !== undefined
  // Another conversation starts anew; another message of the same one keeps its list, also while it loads.
  const [id, setId] = useState(open)
  if (open && open !== id) setId(open)
  return id && available ? <Conversation key={id} id={id} /> : null
}

function Conversation({ id }: { id: string }) {
  const { page, busy, error, reload, loadOlder } = useConversation(id)
  // An answer that came after the list was read is not in it.
  const size = useMail((mail) => mail.rows.find(({ threadId }) => threadId === id)?.threadSize ?? 0)
  const readAgain = useEffectEvent(() => page && size > page.total && reload())
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each size, as a server may count otherwise here
  useEffect(() => void readAgain(), [size, page?.total])
  const select = useMail((mail) => mail.select)
  const reading = useMail((mail) => mail.known?.id)
  // The list is as it was read: its dots tell what was new, and go where somebody has been.
  const [visited, setVisited] = useState<string[]>([])
  if (reading && !visited.includes(reading)) setVisited([...visited, reading])
  const scope = useMail(actionScope)
  const [expanded, setExpanded] = useState(false)
  const section = useRef<HTMLElement>(null)
  const toggle = useRef<HTMLButtonElement>(null)
  const chosen = useRef<string>(null)
  useKeptFocus(section, busy, () => () => toggle.current)
  // The button that was pressed has gone with the list.
  useEffect(() => {
    if (reading !== chosen.current || expanded) return
    toggle.current?.focus({ preventScroll: true })
    chosen.current = null
  }, [reading, expanded])
  if (!reading || (!error && (page?.total ?? 0) < 2)) return null

  const open = (message: string) => {
    chosen.current = message
    select(message)
    setExpanded(false)
  }
  return (
    <section ref={section} className="conversation-panel" aria-label="Conversation">
      <button
        ref={toggle}
        type="button"
        className="conversation-toggle"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
      >
        <Icon name="messages-square" />
        {page ? `${page.total} messages in this conversation` : 'Conversation unavailable'}
        <Icon name={expanded ? 'chevron-up' : 'chevron-down'} />
      </button>
      {expanded && (
        <>
          <p className="conversation-note">Newest first, across folders. {scope}</p>
          {page?.items.map((item) => (
            <ConversationMessage
              key={item.id}
              item={visited.includes(item.id) ? { ...item, unread: false } : item}
              onOpen={open}
            />
          ))}
          {error ? (
            <div role="alert" className="connection-error">
              <p>{error}</p>
              <button type="button" onClick={reload}>
                Reload conversation
              </button>
            </div>
          ) : (
            <footer>
              <button type="button" className="quiet" disabled={busy} onClick={reload}>
                Refresh conversation
              </button>
              {page?.nextPosition != null && (
                <button type="button" className="quiet" disabled={busy} onClick={loadOlder}>
                  {busy ? 'Loading…' : 'Load older messages'}
                </button>
              )}
            </footer>
          )}
        </>
      )}
    </section>
  )
}

/** What the buttons beside an open conversation act on. */
function actionScope({ checkedRows, grouped, rows, selected }: MailController): string {
  if (checkedRows.length) return 'Actions apply to the selected messages.'
  const row = grouped ? rows.find(({ id }) => id === selected) : undefined
  const count = row ? threadMembersOf(row).length : 1
  const isAwaited = row?.threadAwaited
  if (count === 1 && !isAwaited) return 'Actions apply to the open message.'
  const all = isAwaited ? 'all its messages' : `all ${count} messages`
  return `Moving to Trash, archiving, junk and marking read apply to ${all} in this folder, other actions to the open message.`
}

function useConversation(id: string) {
  const load = useSource().conversation!
  const { answer: page, busy, error, run } = useLatestRequest<MailConversationPage>('Conversation could not load.')
  const reload = useCallback(() => run((signal) => load(id, 0, undefined, signal)), [run, load, id])
  useEffect(() => {
    reload()
  }, [reload])
  // A computer that wakes up is often there before its network.
  const { surroundings } = useWorkspace()
  const isMissing = error !== '' && !page
  useEffect(() => (isMissing ? surroundings.onReturn(reload) : undefined), [isMissing, surroundings, reload])

  const loadOlder = () => {
    if (busy || page?.nextPosition == null) return
    const { items, nextPosition, state } = page
    run(async (signal) => {
      try {
        const older = await load(id, nextPosition, state, signal)
        const listed = new Set(items.map((item) => item.id))
        return { ...older, items: [...items, ...older.items.filter((item) => !listed.has(item.id))] }
      } catch (failure) {
        throw new Error(messageOf(failure, 'Older messages could not load.'))
      }
    })
  }
  return { page, busy, error, reload, loadOlder }
}

function ConversationMessage({ item, onOpen }: { item: MailMessage; onOpen(id: string): void }) {
  const selected = useMail((mail) => mail.selected === item.id)
  const busy = useMail((mail) => mail.actionBusy)
  const folderName = useMail((mail) => mail.messageFolderName)
  // What the list and the reader hold is fresher than the conversation's own copy.
  const message = useMail((mail) => {
    return mail.message?.id === item.id ? mail.message : (mail.rows.find((row) => row.id === item.id) ?? item)
  })
  const { day, time } = useSentTime(message)
  return (
    <button
      type="button"
      className="conversation-message"
      disabled={busy}
      aria-current={selected}
      onClick={() => onOpen(item.id)}
    >
      {message.unread && <span className="unread-dot" role="img" aria-label="Unread" />}
      <span className="conversation-sender">
        {message.from}
        <time>
          {day}, {time}
        </time>
      </span>
      <strong dir="auto">{message.subject}</strong>
      <span dir="auto">{message.preview}</span>
      <small>
        {folderName(message)}
        {selected && ' · Reading'}
      </small>
    </button>
  )
}
