/*
 * Keeps each account's tag definitions in browser storage under a key of its own, and announces
 * successful writes on the window.
 */
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'
import { isTagDefinition, MAX_TAGS, pruneTagParents } from './tag-list.ts'

/** Dispatched on `window` when the tags stored on this device change. */
export const LOCAL_TAGS_CHANGED = 'tavro-tags-changed'

export function localTagsKey(scope: string): string {
  return `tavro.tags.v1:${scope}`
}

export function readLocalTags(scope: string): TagDefinition[] {
  const stored = new Map<string, TagDefinition>()
  // Of two entries with the same keyword, the first one wins. Entries beyond the limit are cut off
  // here, whereas writing refuses a list that is too long.
  for (const tag of readStoredList(localTagsKey(scope)).slice(0, MAX_TAGS)) {
    if (isTagDefinition(tag) && !stored.has(tag.keyword)) stored.set(tag.keyword, tag)
  }
  return pruneTagParents([...stored.values()])
}

/** Returns false if nothing was stored. */
export function writeLocalTags(scope: string, tags: readonly TagDefinition[]): boolean {
  if (tags.length > MAX_TAGS || !writeStored(localTagsKey(scope), JSON.stringify(pruneTagParents(tags)))) return false
  // Comes after the write, so a listener that reads the list gets the new one.
  window.dispatchEvent(new Event(LOCAL_TAGS_CHANGED))
  return true
}
