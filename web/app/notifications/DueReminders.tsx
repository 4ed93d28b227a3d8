import { useEffect, useState } from 'react'
import {
  type CalendarReminderNotice,
  type DueReminder,
  onReminderBroadcast,
  reminderKey,
} from '../../api/reminder-notices.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { storeShownReminders } from './reminders-before-reload.ts'

const DueReminderCards = lazyComponent(async () => {
  const [module] = await Promise.all([import('./DueReminderCards.tsx'), loadTemporal()])
  return module.DueReminderCards
}, 'A reminder is due...')

/** Limits how much of the page an event series from someone else can cover. */
const MAX_REMINDERS = 20

/** Shows due reminders within the page, for users who are currently using it or have no notifications. */
export function DueReminders({ signedIn }: { signedIn: ConnectionNotifier[] }) {
  const [due, setDue] = useState<DueReminder[]>([])
  useEffect(
    () =>
      onReminderBroadcast((broadcast) => {
        const isDue = 'due' in broadcast
        const changed = isDue ? broadcast.due.notice : broadcast.over
        // A new reminder of an event replaces the earlier one, which could no longer be dismissed after this one.
        const keyOf = (notice: CalendarReminderNotice) => reminderKey(isDue ? { ...notice, alertId: '' } : notice)
        // Closing a reminder of a shared calendar also closes that of its owner, who may be signed in as well.
        const isOther = ({ notice }: DueReminder) =>
          (isDue && notice.scope !== changed.scope) || keyOf(notice) !== keyOf(changed)
        setDue((current) => [...(isDue ? [broadcast.due] : []), ...current.filter(isOther)].slice(0, MAX_REMINDERS))
      }),
    [],
  )
  useEffect(() => storeShownReminders(due.map(({ notice }) => notice)), [due])
  const all = due.flatMap((reminder) => {
    const notifier = signedIn.find(({ state }) => state.scope === reminder.notice.scope)
    return notifier ? [{ ...reminder, notifier, isNamed: signedIn.length > 1 }] : []
  })
  // Several people who see a calendar may be signed in. Its owner can also dismiss the reminder.
  const isOfOwner = ({ notice, notifier }: (typeof all)[0]) =>
    notifier.state.session.primaryCalendarAccountId === notice.accountId
  const ownersFirst = all.toSorted((one, other) => Number(isOfOwner(other)) - Number(isOfOwner(one)))
  const cards = all.filter(
    (card) => ownersFirst.find(({ notice }) => reminderKey(notice) === reminderKey(card.notice)) === card,
  )
  return cards.length > 0 && <DueReminderCards cards={cards} />
}
