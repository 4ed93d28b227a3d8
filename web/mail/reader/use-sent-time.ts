import type { MailMessage } from '../../api/message.ts'
import { receivedTime } from '../../api/received-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'

/** When a message came, on the clock of where the device is now: one that stays open comes along on a journey. */
export function useSentTime({ receivedAt, day, time }: MailMessage): { day: string; time: string } {
  const live = useMail((mail) => mail.live)
  // It is read anew when the device has come to another time zone.
  useStore(useWorkspace().account, (account) => account.reloadCount)
  return live ? receivedTime(new Date(receivedAt)) : { day, time }
}
