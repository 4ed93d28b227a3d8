import type { TagDefinition } from '../../../shared/mail/organising.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'
import { isTagDefinition, MOST_TAGS, pruneTagParents } from './tag-list.ts'

/** The tags that this device keeps for an account. */
export const LOCAL_TAGS_CHANGED = 'tavro-tags-changed'

export function localTagsKey(scope: string): string {
  return `tavro.tags.v1:${scope}`
}

export function readLocalTags(scope: string): TagDefinition[] {
  const kept = new Map<string, TagDefinition>()
  for (const tag of readStoredList(localTagsKey(scope)).slice(0, MOST_TAGS)) {
    if (isTagDefinition(tag) && !kept.has(tag.keyword)) kept.set(tag.keyword, tag)
  }
  return pruneTagParents([...kept.values()])
}

/** False when nothing was stored. */
export function writeLocalTags(scope: string, tags: readonly TagDefinition[]): boolean {
  if (tags.length > MOST_TAGS || !writeStored(localTagsKey(scope), JSON.stringify(pruneTagParents(tags)))) return false
  window.dispatchEvent(new Event(LOCAL_TAGS_CHANGED))
  return true
}
