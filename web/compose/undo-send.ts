/*
 * Keeps the undo time for sending per account. Only the listed choices are accepted, and any other
 * stored value reads as 0.
 */
import { accountPreference, oneOfNumbers } from '../ui/account-preference.ts'

export const UNDO_SEND_CHOICES = [0, 5, 10, 20, 30] as const

const undoSend = accountPreference('tavro.undo-send.v1', (stored) => oneOfNumbers(UNDO_SEND_CHOICES, stored) ?? 0)

/** How many seconds the user has to undo sending. */
export const readUndoSendSeconds = undoSend.read

/**
 * Returns false for an unlisted number, such as 7, and stores nothing.
 */
export function writeUndoSendSeconds(scope: string, seconds: number): boolean {
  const delay = oneOfNumbers(UNDO_SEND_CHOICES, seconds)
  return delay !== undefined && undoSend.write(scope, delay)
}
