import { useReducer } from 'react'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { readUndoSendSeconds, writeUndoSendSeconds } from '../undo-send.ts'

/** How long sending can be undone in the default account. */
export interface UndoSend {
  seconds: number
  /** Returns false if the browser could not store it. */
  choose(seconds: number): boolean
}

export function useUndoSend(): UndoSend {
  const scope = workspaceScope(useSource())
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
