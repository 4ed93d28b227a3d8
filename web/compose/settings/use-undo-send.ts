import { useReducer } from 'react'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { readUndoSendSeconds, writeUndoSendSeconds } from '../undo-send.ts'

/** How long a message can be taken back, in the account that new messages are written in. */
export interface UndoSend {
  seconds: number
  /** False when the browser did not store it. */
  choose(seconds: number): boolean
}

export function useUndoSend(): UndoSend {
  const scope = workspaceScope(useSource())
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
