/*
 * Validates an account's tag list and describes to InboxDocument how that list is kept. Each tag's
 * shape is checked and its values normalized before the list as a whole is tested for duplicate
 * keywords and broken parent chains. Every rejection ends in the same 400 failure, and one bad tag
 * rejects the whole list.
 */
import { isNonEmptyLine } from '../../../shared/lib/json.ts'
import { exactRecord, isBoolean, optional } from '../../../shared/lib/record.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { Failure } from '../../lib/failure.ts'
import { type DocumentKind, InboxDocument } from './inbox-document.ts'

const TAG_CATALOG_NAMESPACE = 'app.tavro.tags'
const MAX_TAGS = 500
const MAX_NAME_LENGTH = 80

/** Requests may also contain `hidden: false`. */
type TagInput = Omit<TagDefinition, 'hidden'> & { hidden?: boolean }

const isTag = exactRecord<TagInput>({
  keyword: validTagKeyword,
  // The length is checked on the name as sent, before normalizeTag trims it. A name of spaces
  // alone must fail here, since trimming would leave it empty.
  name: (value): value is string => isNonEmptyLine(value, MAX_NAME_LENGTH) && value.trim() !== '',
  color: (value): value is string => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value),
  hidden: optional(isBoolean),
  parent: optional(validTagKeyword),
})

/** The names, colors and hierarchy of an account's tags, synced between the user's devices. */
export class TagCatalog extends InboxDocument<'tags', TagDefinition[]> {
  protected readonly kind: DocumentKind<'tags', TagDefinition[]> = {
    namespace: TAG_CATALOG_NAMESPACE,
    content: 'tags',
    fields: ['tags'],
    callId: 'tag-catalog',
    code: 'TAG_CATALOG',
    name: 'tag definitions',
    normalize: tagCatalog,
    toStored: (tags) => ({ tags }),
    fromStored: ({ tags }) => tags,
    invalid,
  }
}

/** Validates a list of tags and returns it in the form in which it is stored. */
export function tagCatalog(input: unknown): TagDefinition[] {
  if (!Array.isArray(input) || input.length > MAX_TAGS) throw invalid()
  const tags = input.map(normalizeTag)
  const parents = new Map(tags.map(({ keyword, parent }) => [keyword, parent]))
  // The map keeps one entry per keyword, so three tags of which two share a keyword give size 2
  // and are refused.
  if (parents.size < tags.length || !tags.every(({ keyword }) => hasValidParents(keyword, parents))) throw invalid()
  return tags
}

function normalizeTag(input: unknown): TagDefinition {
  if (!isTag(input)) throw invalid()
  const { keyword, name, color, hidden, parent } = input
  // A `hidden: false` is dropped, so a stored tag has the field only when it is true.
  return {
    keyword,
    name: name.trim().normalize(),
    color: color.toLowerCase(),
    ...(hidden && { hidden }),
    ...(parent && { parent }),
  }
}

/** Whether all parents of a tag exist, without a cycle. */
function hasValidParents(keyword: string, parents: Map<string, string | undefined>): boolean {
  const visited = new Set<string>()
  // Follows the parents up to a tag without one. If a has parent b and b has parent a, the walk
  // meets a again and fails. `has` is needed because `get` returns undefined both for a root and
  // for a missing parent.
  for (let tag: string | undefined = keyword; tag !== undefined; tag = parents.get(tag)) {
    if (visited.has(tag) || !parents.has(tag)) return false
    visited.add(tag)
  }
  return true
}

/**
 * The message spells out the limit, so it has to change together with MAX_TAGS.
 */
function invalid(): Failure {
  return new Failure(
    400,
    'INVALID_TAG_CATALOG',
    'Choose up to 500 valid, unique tags with names, colors and a non-circular hierarchy.',
  )
}
