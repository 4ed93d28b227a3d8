import { useSyncExternalStore } from 'react'
import { type JsonObject, object } from '../../shared/json.ts'
import { onPreferenceChange } from '../ui/stored-preference.ts'

export const UNDO_SEND_CHOICES = [0, 5, 10, 20, 30] as const
/** Seconds before an opened message is marked read; -1 never. */
const MARK_READ_CHOICES = [0, 2, 5, -1] as const

/** Follows every change of what these stores say about reading. */
export const READING_PREFERENCES_CHANGED = 'tavro-reading-preferences-changed'

const PLAIN_TEXT_KEY = 'tavro.reading.v1'
const OPEN_NEXT_KEY = 'tavro.reading-navigation.v1'
const QUICK_REPLY_KEY = 'tavro.quick-reply.v1'
const MARK_READ_KEY = 'tavro.mark-read.v1'
const READING_KEYS = [PLAIN_TEXT_KEY, OPEN_NEXT_KEY, QUICK_REPLY_KEY, MARK_READ_KEY]

/** Tells when a reading choice changes, here or in another tab. */
export const readingPreferences = {
  subscribe: (listener: () => void) => onPreferenceChange(READING_PREFERENCES_CHANGED, READING_KEYS, listener),
}

/** A reading choice of one account: `useReadingPreference(readMarkReadDelay, scope)`. */
export function useReadingPreference<T>(read: (scope: string) => T, scope: string): T {
  return useSyncExternalStore(readingPreferences.subscribe, () => read(scope))
}

const preferPlainText = accountPreference(PLAIN_TEXT_KEY, (stored) => stored === true)
const openNextAfterMove = accountPreference(OPEN_NEXT_KEY, (stored) => stored === true)
const quickReply = accountPreference(QUICK_REPLY_KEY, (stored) => stored !== false)
const markReadDelay = accountPreference(MARK_READ_KEY, (stored) => choice(MARK_READ_CHOICES, stored) ?? 0)
const undoSend = accountPreference('tavro.undo-send.v1', (stored) => choice(UNDO_SEND_CHOICES, stored) ?? 0, null)

export const readPreferPlainText = preferPlainText.read
export const writePreferPlainText = preferPlainText.write
export const readOpenNextAfterMove = openNextAfterMove.read
export const writeOpenNextAfterMove = openNextAfterMove.write
export const readQuickReplyEnabled = quickReply.read
export const writeQuickReplyEnabled = quickReply.write
export const readMarkReadDelay = markReadDelay.read
export const readUndoSendSeconds = undoSend.read

export function writeMarkReadDelay(scope: string, seconds: number): boolean {
  const offered = choice(MARK_READ_CHOICES, seconds)
  return offered !== undefined && markReadDelay.write(scope, offered)
}

export function writeUndoSendSeconds(scope: string, seconds: number): boolean {
  const offered = choice(UNDO_SEND_CHOICES, seconds)
  return offered !== undefined && undoSend.write(scope, offered)
}

/** A choice for each account, all under one key of this browser's storage. */
function accountPreference<T>(
  key: string,
  parse: (stored: unknown) => T,
  event: string | null = READING_PREFERENCES_CHANGED,
) {
  return {
    read(scope: string): T {
      try {
        const all = readAll(key)
        return parse(Object.hasOwn(all, scope) ? all[scope] : undefined)
      } catch {
        return parse(undefined)
      }
    },
    write(scope: string, value: T): boolean {
      try {
        const all = new Map(Object.entries(readAll(key))).set(scope, value)
        localStorage.setItem(key, JSON.stringify(Object.fromEntries(all)))
      } catch {
        return false
      }
      if (event) window.dispatchEvent(new Event(event))
      return true
    },
  }
}

function readAll(key: string): JsonObject {
  const all: unknown = JSON.parse(localStorage.getItem(key) ?? '{}')
  return object(all) ? all : {}
}

function choice<T extends number>(choices: readonly T[], value: unknown): T | undefined {
  return choices.find((offered) => offered === value)
}
