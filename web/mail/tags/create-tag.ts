import { createTagDefinition, findTagByName, setTagParent } from './tag-list.ts'
import type { AccountTags } from './use-tags.ts'

/**
 * Makes sure that the sidebar shows a tag with this name, and returns its keyword. A tag that is already shown keeps
 * its color; one that was hidden, or has only been seen on messages, gets the new one.
 */
export async function createTag(
  { catalog, state, tags }: AccountTags,
  name: string,
  color: string,
  parent?: string,
): Promise<string> {
  const created = createTagDefinition(name, color)
  const existing = findTagByName(tags, created.name)
  const { keyword } = existing ?? created
  if (existing && !existing.hidden && state.value.some((tag) => tag.keyword === keyword)) return keyword
  const others = tags.filter((tag) => tag !== existing)
  await catalog.saveTags(setTagParent([...others, { ...created, keyword }], keyword, parent))
  return keyword
}
