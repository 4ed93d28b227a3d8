/*
 * Defines four reading preferences that are stored by account scope. Each one combines a key, a
 * function that turns the stored value into a valid one, and a shared change event. Components
 * read them through `useReadingPreference`, which calls the reader again after that event.
 */
import { useSyncExternalStore } from 'react'
import { accountPreference, oneOfNumbers } from '../ui/account-preference.ts'
import { onPreferenceChange } from '../ui/stored-preference.ts'

/** Seconds until an open message is marked as read; -1 for never. */
const MARK_READ_CHOICES = [0, 2, 5, -1] as const

/** Dispatched after each change of these preferences. */
export const READING_PREFERENCES_CHANGED = 'tavro-reading-preferences-changed'

const PLAIN_TEXT_KEY = 'tavro.reading.v1'
const OPEN_NEXT_KEY = 'tavro.reading-navigation.v1'
const QUICK_REPLY_KEY = 'tavro.quick-reply.v1'
const MARK_READ_KEY = 'tavro.mark-read.v1'
/**
 * A new preference needs its key here too, as subscribers are notified by this list.
 */
const READING_KEYS = [PLAIN_TEXT_KEY, OPEN_NEXT_KEY, QUICK_REPLY_KEY, MARK_READ_KEY]

/** Notifies when a reading preference changes, here or in another tab. */
export const readingPreferences = {
  subscribe: (listener: () => void) => onPreferenceChange(READING_PREFERENCES_CHANGED, READING_KEYS, listener),
}

/** A reading preference of one account: `useReadingPreference(readMarkReadDelay, scope)`. */
export function useReadingPreference<T>(read: (scope: string) => T, scope: string): T {
  // React compares the results of `read`, so it must return an equal value while nothing has
  // changed. The readers below return booleans or numbers.
  return useSyncExternalStore(readingPreferences.subscribe, () => read(scope))
}

/**
 * Off unless exactly `true` is stored. A missing or malformed value counts as off.
 */
const preferPlainText = accountPreference(PLAIN_TEXT_KEY, (stored) => stored === true, READING_PREFERENCES_CHANGED)
const openNextAfterMove = accountPreference(OPEN_NEXT_KEY, (stored) => stored === true, READING_PREFERENCES_CHANGED)
/**
 * The other way round: on unless exactly `false` is stored.
 */
const quickReply = accountPreference(QUICK_REPLY_KEY, (stored) => stored !== false, READING_PREFERENCES_CHANGED)
/**
 * A stored value that is not among the choices falls back to 0, which marks messages as read
 * without a delay.
 */
const markReadDelay = accountPreference(
  MARK_READ_KEY,
  (stored) => oneOfNumbers(MARK_READ_CHOICES, stored) ?? 0,
  READING_PREFERENCES_CHANGED,
)

export const readPreferPlainText = preferPlainText.read
export const writePreferPlainText = preferPlainText.write
export const readOpenNextAfterMove = openNextAfterMove.read
export const writeOpenNextAfterMove = openNextAfterMove.write
export const readQuickReplyEnabled = quickReply.read
export const writeQuickReplyEnabled = quickReply.write
export const readMarkReadDelay = markReadDelay.read

/**
 * Returns false without writing if the number is not a choice, such as 3. Otherwise, the result is
 * that of the write.
 */
export function writeMarkReadDelay(scope: string, seconds: number): boolean {
  const choice = oneOfNumbers(MARK_READ_CHOICES, seconds)
  return choice !== undefined && markReadDelay.write(scope, choice)
}
