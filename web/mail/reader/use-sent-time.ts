import type { MailMessage } from '../../api/message.ts'
import { receivedTime } from '../../api/received-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'

/** The date and time of a message in the time zone of the device, which may change while it is open. */
export function useSentTime({ receivedAt, day, time }: MailMessage): { day: string; time: string } {
  const live = useMail((mail) => mail.live)
  // Update when the time zone of the device changes.
  useStore(useWorkspace().account, (account) => account.reloadCount)
  return live ? receivedTime(new Date(receivedAt)) : { day, time }
}
