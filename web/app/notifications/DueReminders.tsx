import { useEffect, useState } from 'react'
import { type DueReminder, onReminderBroadcast, reminderKey } from '../../api/reminder-notices.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'

const DueReminderCards = lazyComponent(
  () => import('./DueReminderCards.tsx').then((module) => module.DueReminderCards),
  'A reminder is due...',
)

/** Limits how much of the page an event series from someone else can cover. */
const MAX_REMINDERS = 20

/** Shows due reminders within the page, for users who are currently using it or have no notifications. */
export function DueReminders({ signedIn }: { signedIn: ConnectionNotifier[] }) {
  const [due, setDue] = useState<DueReminder[]>([])
  useEffect(
    () =>
      onReminderBroadcast((broadcast) => {
        const changed = 'due' in broadcast ? broadcast.due.notice : broadcast.over
        const isOther = ({ notice }: DueReminder) =>
          notice.scope !== changed.scope || reminderKey(notice) !== reminderKey(changed)
        setDue((current) =>
          [...('due' in broadcast ? [broadcast.due] : []), ...current.filter(isOther)].slice(0, MAX_REMINDERS),
        )
      }),
    [],
  )
  const cards = due.flatMap((reminder) => {
    const notifier = signedIn.find(({ state }) => state.scope === reminder.notice.scope)
    return notifier ? [{ ...reminder, notifier }] : []
  })
  return cards.length > 0 && <DueReminderCards cards={cards} />
}
