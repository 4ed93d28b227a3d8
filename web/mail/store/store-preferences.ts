/*
 * Connects the preferences stored on this device with the state of the mail store. The functions
 * for saved searches write to storage and don't touch the state. It follows through the change
 * event, on which `followPreferences` reads all preferences again.
 */
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MailSource } from '../../api/source.ts'
import { conversationGrouping, listDensity, messageListTags, messageTags, readingLayout } from '../preferences.ts'
import type { MailState, StoreCore } from './core.ts'
import { readSavedSearches, type SavedSearch, withSavedSearch, writeSavedSearches } from './saved-searches.ts'

/** The preferences on this device that the mail screens use. */
export function preferences(source: MailSource) {
  // `grouped` stays false in the sample mailbox, whatever is stored.
  return {
    readingLayout: readingLayout.read(),
    density: listDensity.read(),
    grouped: source.mode === 'live' && conversationGrouping.read(),
    showMessageListTags: messageListTags.read(),
    showAllTags: messageTags.read(),
    savedSearches: readSavedSearches(searchScope(source)),
  } satisfies Partial<MailState>
}

export function followPreferences(core: StoreCore): void {
  core.effect(
    () => [core.source],
    () =>
      core.page.onPreferences(() => {
        // The counter also changes if the values above don't, for example after a change of
        // `readingPreferences`, which the page watches but which isn't part of them.
        core.set({ ...preferences(core.source), preferenceChanges: core.state.preferenceChanges + 1 })
      }),
  )
}

export function saveSearch({ source }: StoreCore, name: string, query: string, criteria: SearchCriteria): void {
  const scope = searchScope(source)
  // The list is read from storage instead of the state, so a search just saved in another tab
  // isn't overwritten. An invalid search throws here, before anything is written.
  const searches = withSavedSearch(readSavedSearches(scope), { name, query, criteria })
  if (!writeSavedSearches(scope, searches)) throw new Error('This browser could not save the search.')
}

export function removeSearch({ source }: StoreCore, id: string): void {
  const scope = searchScope(source)
  const searches = readSavedSearches(scope).filter((search) => search.id !== id)
  if (!writeSavedSearches(scope, searches)) throw new Error('This browser could not remove the search.')
}

export function updateSavedSearches({ source }: StoreCore, update: (search: SavedSearch) => SavedSearch): void {
  const scope = searchScope(source)
  const searches = readSavedSearches(scope)
  // An empty list isn't written, which also avoids a needless change event.
  if (searches.length) writeSavedSearches(scope, searches.map(update))
}

function searchScope(source: MailSource): string {
  // Each live account has its own list, while sample mailboxes share one.
  return source.mode === 'live' ? source.draftScope : 'demo'
}
