import { useEffect, useState } from 'react'
import { type DueReminder, onReminderBroadcast, reminderKey } from '../../api/reminder-notices.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import type { ConnectionAlerts } from './connection-alerts.ts'

const DueReminderCards = lazyComponent(
  () => import('./DueReminderCards.tsx').then((part) => part.DueReminderCards),
  'A reminder is due...',
)

/** Somebody else may have sent the series that reminds. */
const MOST = 20

/** Tells of reminders in the page itself: who works in it would miss them, or has no notifications. */
export function DueReminders({ signedIn }: { signedIn: ConnectionAlerts[] }) {
  const [due, setDue] = useState<DueReminder[]>([])
  useEffect(
    () =>
      onReminderBroadcast((news) => {
        const told = 'due' in news ? news.due.notice : news.over
        const isOther = ({ notice }: DueReminder) =>
          notice.scope !== told.scope || reminderKey(notice) !== reminderKey(told)
        setDue((now) => [...('due' in news ? [news.due] : []), ...now.filter(isOther)].slice(0, MOST))
      }),
    [],
  )
  const cards = due.flatMap((reminder) => {
    const alerts = signedIn.find(({ state }) => state.scope === reminder.notice.scope)
    return alerts ? [{ ...reminder, alerts }] : []
  })
  return cards.length > 0 && <DueReminderCards cards={cards} />
}
