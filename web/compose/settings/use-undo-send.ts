import { useReducer } from 'react'
import { readUndoSendSeconds, writeUndoSendSeconds } from '../undo-send.ts'
import { useWritingScope } from './use-writing-scope.ts'

/** How long sending can be undone in the account that messages are written in. */
export interface UndoSend {
  seconds: number
  /** Returns false if the browser could not store it. */
  choose(seconds: number): boolean
}

export function useUndoSend(): UndoSend {
  const scope = useWritingScope()
  const [, update] = useReducer((count: number) => count + 1, 0)
  return {
    seconds: readUndoSendSeconds(scope),
    choose(seconds) {
      const stored = writeUndoSendSeconds(scope, seconds)
      // Stored preferences have no listeners, so render again here.
      if (stored) update()
      return stored
    },
  }
}
