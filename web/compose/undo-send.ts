import { accountPreference, choice } from '../ui/account-preference.ts'

export const UNDO_SEND_CHOICES = [0, 5, 10, 20, 30] as const

const undoSend = accountPreference('tavro.undo-send.v1', (stored) => choice(UNDO_SEND_CHOICES, stored) ?? 0)

/** For how long a message can be taken back after "Send". */
export const readUndoSendSeconds = undoSend.read

export function writeUndoSendSeconds(scope: string, seconds: number): boolean {
  const offered = choice(UNDO_SEND_CHOICES, seconds)
  return offered !== undefined && undoSend.write(scope, offered)
}
