import { useReducer } from 'react'
import { readUndoSendSeconds, writeUndoSendSeconds } from '../mail/reading-preferences.ts'
import { useMail } from '../mail/use-mail.ts'

/** How long a message can be taken back, for the account that the composer writes with. */
export interface UndoSend {
  seconds: number
  /** False when the browser did not store it. */
  choose(seconds: number): boolean
}

export function useUndoSend(): UndoSend {
  const scope = useMail((mail) => mail.composeScope ?? '')
  const [, showStored] = useReducer((choices: number) => choices + 1, 0)
  return {
    seconds: readUndoSendSeconds(scope),
    choose(seconds) {
      const stored = writeUndoSendSeconds(scope, seconds)
      // Nothing else tells that it changed.
      if (stored) showStored()
      return stored
    },
  }
}
