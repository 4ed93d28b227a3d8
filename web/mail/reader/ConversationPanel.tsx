import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import type { MailConversationPage } from '../../api/source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import type { MailController } from '../store/mail-controller.ts'
import { threadMembersOf } from '../threads.ts'
import { useMail } from '../use-mail.ts'
import { useSentTime } from './use-sent-time.ts'
import './conversation-panel.css'

/** The other messages of the conversation, from all folders. */
export function ConversationPanel() {
  const open = useMail((mail) => mail.selectedMessage?.threadId)
  const available = useSource().conversation !== undefined
  // The panel is replaced only for another conversation. While another message of the same one is loading, it stays.
  const [id, setId] = useState(open)
  if (open && open !== id) setId(open)
  return id && available ? <Conversation key={id} id={id} /> : null
}

function Conversation({ id }: { id: string }) {
  const { page, busy, error, reload, loadOlder } = useConversation(id)
  const row = useMail((mail) => mail.rows.find(({ threadId }) => threadId === id))
  // Reload the conversation when new messages arrive, and when a draft may have been replaced or sent.
  const size = row?.threadSize ?? 0
  const mailState = useMail((mail) => mail.mailState)
  const checkedState = useRef(mailState)
  const reloadIfOutdated = useEffectEvent(() => {
    if (!page) return
    // Search results don't have a size.
    const hasNewMessages = size > 0 ? size > page.total : mailState !== checkedState.current
    checkedState.current = mailState
    if (hasNewMessages || page.items.some(({ isDraft }) => isDraft)) reload(page.items.length)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once per size, as the server may count differently here
  useEffect(() => reloadIfOutdated(), [size, page?.total, mailState])
  const select = useMail((mail) => mail.select)
  const reading = useMail((mail) => mail.selectedMessage?.id)
  // Opening a message also marks those as read that it quotes. So the list keeps showing which ones were unread, also
  // when it is loaded again, for example after a reply. Those that were opened since then are shown as they are now.
  const [visited, setVisited] = useState<string[]>([])
  if (reading && !visited.includes(reading)) setVisited([...visited, reading])
  const [newIds, setNewIds] = useState<string[]>([])
  const unreadItems = page?.items.filter(({ id, unread }) => unread && !newIds.includes(id)) ?? []
  if (unreadItems.length > 0) setNewIds([...newIds, ...unreadItems.map((item) => item.id)])
  const scope = useMail(actionScope)
  const [expanded, setExpanded] = useState(false)
  const toggle = useRef<HTMLButtonElement>(null)
  const openedId = useRef<string>(null)
  // The list closes when a message is opened, so the focus moves to the button that opens the list.
  useEffect(() => {
    if (reading !== openedId.current || expanded) return
    toggle.current?.focus({ preventScroll: true })
    openedId.current = null
  }, [reading, expanded])
  if (!reading || (page ? page.total < 2 : !error)) return null
  const members = row ? threadMembersOf(row) : []
  const unreadIds = new Set(members.filter(({ unread }) => unread).map((member) => member.id))
  for (const item of page?.items ?? [])
    if (newIds.includes(item.id) && !visited.includes(item.id)) unreadIds.add(item.id)
  unreadIds.delete(reading)

  const open = (message: string) => {
    openedId.current = message
    select(message)
    setExpanded(false)
  }
  return (
    <section className="conversation-panel" aria-label="Conversation">
      <button
        ref={toggle}
        type="button"
        className="conversation-toggle"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
      >
        <Icon name="messages-square" />
        {page ? `${page.total} messages in this conversation` : 'Conversation unavailable'}
        {unreadIds.size > 0 && `, ${unreadIds.size}${page?.nextPosition == null ? '' : '+'} unread`}
        <Icon name={expanded ? 'chevron-up' : 'chevron-down'} />
      </button>
      {expanded && (
        <>
          <p className="conversation-note">Newest first, across folders. {scope}</p>
          {page?.items.map((item) => (
            <ConversationMessage key={item.id} item={{ ...item, unread: unreadIds.has(item.id) }} onOpen={open} />
          ))}
          {error ? (
            <div role="alert" className="connection-error">
              <p>{error}</p>
              <button type="button" onClick={() => reload()}>
                Reload conversation
              </button>
            </div>
          ) : (
            <footer>
              <button type="button" className="quiet" disabled={busy} onClick={() => reload()}>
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

/** Explains which messages the actions in the reader apply to. */
function actionScope({ checkedRows, grouped, rows, selected }: MailController): string {
  if (checkedRows.length) return 'Actions apply to the selected messages.'
  const row = grouped ? rows.find(({ id }) => id === selected) : undefined
  const count = row ? threadMembersOf(row).length : 1
  const isIncomplete = row?.threadPending
  if (count === 1 && !isIncomplete) return 'Actions apply to the open message.'
  const all = isIncomplete ? 'all its messages' : `all ${count} messages`
  return `Moving to Trash, archiving, marking as junk or not junk, and marking as read apply to ${all} in this folder. Other actions apply to the open message.`
}

function useConversation(id: string) {
  const load = useSource().conversation!
  const { data: page, busy, error, run } = useLatestRequest<MailConversationPage>('Conversation could not load.')
  const loadNext = useCallback(
    async ({ items, nextPosition, state }: MailConversationPage, signal: AbortSignal) => {
      const older = await load(id, nextPosition!, state, signal)
      const loadedIds = new Set(items.map((item) => item.id))
      return { ...older, items: [...items, ...older.items.filter((item) => !loadedIds.has(item.id))] }
    },
    [load, id],
  )
  /** Loads at least as many messages as the user has already seen, if there are that many. */
  const reload = useCallback(
    (seenCount = 0) =>
      run(async (signal) => {
        let loaded = await load(id, 0, undefined, signal)
        while (loaded.nextPosition !== null && loaded.items.length < seenCount) loaded = await loadNext(loaded, signal)
        return loaded
      }),
    [run, load, loadNext, id],
  )
  useEffect(() => {
    reload()
  }, [reload])

  const loadOlder = () => {
    if (busy || page?.nextPosition == null) return
    run(async (signal) => {
      try {
        return await loadNext(page, signal)
      } catch (failure) {
        throw new Error(errorMessage(failure, 'Older messages could not load.'))
      }
    })
  }
  return { page, busy, error, reload, loadOlder }
}

function ConversationMessage({ item, onOpen }: { item: MailMessage; onOpen(id: string): void }) {
  const selected = useMail((mail) => mail.selected === item.id)
  const busy = useMail((mail) => mail.actionBusy)
  const folderName = useMail((mail) => mail.messageFolderName)
  // The message in the list or in the reader is more up to date than the one in the conversation.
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
          <bdi>
            {day}, {time}
          </bdi>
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
