import { type FocusEvent, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { calendarSource } from '../../api/calendar-source.ts'
import { broadcastReminder, type DueReminder, reminderKey } from '../../api/reminder-notices.ts'
import { startText } from '../../events/EventFacts.tsx'
import { ReminderAlertPanel } from '../../events/ReminderAlertPanel.tsx'
import { pageEnvironment } from '../../lib/environment.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { pollWhileVisible } from '../../lib/poll-while-visible.ts'
import { reuseIfEqual } from '../../lib/reuse-if-equal.ts'
import { useStore } from '../../lib/use-store.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { useDelayedAnnouncement } from '../../ui/use-delayed-announcement.ts'
import { useTopModal } from '../../ui/use-top-modal.ts'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { reminderDetail } from './watch-calendar-reminders.ts'
import './due-reminders.css'

const REFRESH_INTERVAL_MS = 60_000

interface Card extends DueReminder {
  /** The notifier of the reminder's mailbox. */
  notifier: ConnectionNotifier
  /** Whether to show whose reminder it is, because several people may share the browser. */
  isNamed: boolean
}

/** The reminders that are due, shown on top of everything on the page. */
export function DueReminderCards({ cards }: { cards: Card[] }) {
  const show = (element: HTMLElement | null) => {
    // The dialog that contains the cards may just have been closed. They are rendered again outside of it.
    if (element?.isConnected) element.showPopover()
  }
  const announcedKeys = useRef(new Set<string>())
  useEffect(() => {
    announcedKeys.current = new Set(cards.map(keyOf))
  }, [cards])
  const previousFocus = useRef<HTMLElement>(null)
  const onFocusChange = ({ type, currentTarget, relatedTarget: other }: FocusEvent) => {
    if (other instanceof HTMLElement && !currentTarget.contains(other))
      previousFocus.current = type === 'focus' ? other : null
  }
  /** Somebody who was writing goes on typing, which would press the buttons of the page or the dialog. */
  const returnFocus = (card: HTMLElement) => {
    const { activeElement } = document
    // Browsers remove the focus from buttons that are disabled.
    const hasFocus = card.contains(activeElement) || activeElement === document.body
    if (hasFocus) previousFocus.current?.focus({ preventScroll: true })
  }
  return createPortal(
    <aside
      ref={show}
      popover="manual"
      className="due-reminders"
      aria-label="Reminders"
      onFocus={onFocusChange}
      onBlur={onFocusChange}
    >
      {cards.map((card) => (
        <DueReminderCard
          key={keyOf(card)}
          {...card}
          wasAnnounced={() => announcedKeys.current.has(keyOf(card))}
          onRemove={returnFocus}
        />
      ))}
    </aside>,
    useTopModal(),
  )
}

const keyOf = ({ notice }: Card) => notice.scope + reminderKey(notice)

interface DueReminderCardProps extends Card {
  /** Whether screen readers have already read it. It is mounted again whenever a dialog opens or closes. */
  wasAnnounced(): boolean
  /** Called right before the card is removed from the page. */
  onRemove(card: HTMLElement): void
}

function DueReminderCard({ notice, about, notifier, isNamed, wasAnnounced, onRemove }: DueReminderCardProps) {
  const element = useRef<HTMLElement>(null)
  const [isNew] = useState(() => !wasAnnounced())
  const session = useStore(notifier, (state) => state.session)
  const source = useMemo(() => calendarSource(session), [session])
  const zone = localTimeZone()
  const { title } = about.item
  const isAnnounced = useDelayedAnnouncement(title)
  const close = () => broadcastReminder({ over: notice })
  const open = () => {
    // The calendar opens before the card is removed. The page moves the focus there, but not from the card.
    onRemove(element.current!)
    close()
    notifier.openNotice(notice)
  }
  const refresh = useEffectEvent(async (signal: AbortSignal) => {
    const detail = await reminderDetail(notice, { connection: session, signal })
    if (!detail.item) close()
    else if (reuseIfEqual(about, detail) !== about) broadcastReminder({ due: { notice, about: detail } })
  })
  useEffect(() => {
    const controller = new AbortController()
    const { signal } = controller
    const check = () => void refresh(signal).catch(() => {})
    // The card is mounted again when a dialog opens or closes. Its task may have been completed there.
    check()
    // On another device, the reminder may have been dismissed, or the event moved.
    const stopPolling = pollWhileVisible(pageEnvironment, REFRESH_INTERVAL_MS, check)
    return () => {
      controller.abort()
      stopPolling()
    }
  }, [])
  const remove = useEffectEvent(onRemove)
  useLayoutEffect(() => {
    const card = element.current!
    return () => remove(card)
  }, [])
  return (
    <article ref={element} className="due-reminder">
      <header>
        {/* Not an "alert", which Orca ignores in Firefox if it appears together with an element around it. */}
        <div aria-live={isNew ? 'assertive' : undefined}>
          <div aria-hidden={!isAnnounced || undefined}>
            <strong dir="auto">{title}</strong>
            <small>{about.kind === 'task' ? 'Task reminder' : startText(about.item, zone)}</small>
            {isNamed && <small>{session.username}</small>}
          </div>
        </div>
        <button type="button" aria-description={title} onClick={open}>
          Open
        </button>
        <IconButton name="x" label={`Close reminder: ${title}`} onClick={close} />
      </header>
      <ReminderAlertPanel source={source} target={notice} zone={zone} version={about} onBusy={() => {}} />
    </article>
  )
}
