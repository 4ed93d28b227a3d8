import { isNonEmptyLine } from '../../../shared/lib/json.ts'
import { exactRecord, isBoolean, optional } from '../../../shared/lib/record.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organising.ts'
import { Failure } from '../../lib/failure.ts'
import { type DocumentKind, InboxDocument } from './inbox-document.ts'

const TAG_CATALOG_NAMESPACE = 'app.tavro.tags'
const MOST_TAGS = 500
const LONGEST_NAME = 80

/** What comes in may also say that a tag is not hidden. */
type GivenTag = Omit<TagDefinition, 'hidden'> & { hidden?: boolean }

const isTag = exactRecord<GivenTag>({
  keyword: validTagKeyword,
  name: (value): value is string => isNonEmptyLine(value, LONGEST_NAME) && value.trim() !== '',
  color: (value): value is string => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value),
  hidden: optional(isBoolean),
  parent: optional(validTagKeyword),
})

/** How the tags of an account are shown, the same on all devices of its user. */
export class TagCatalog extends InboxDocument<'tags', TagDefinition[]> {
  protected readonly kind: DocumentKind<'tags', TagDefinition[]> = {
    namespace: TAG_CATALOG_NAMESPACE,
    content: 'tags',
    fields: ['tags'],
    callId: 'tag-catalog',
    code: 'TAG_CATALOG',
    name: 'tag definitions',
    canonical: tagCatalog,
    stored: (tags) => ({ tags }),
    restored: ({ tags }) => tags,
    invalid,
  }
}

/** Checks a list of tags and gives the form in which it is stored. */
export function tagCatalog(input: unknown): TagDefinition[] {
  if (!Array.isArray(input) || input.length > MOST_TAGS) throw invalid()
  const tags = input.map(tagDefinition)
  const parents = new Map(tags.map(({ keyword, parent }) => [keyword, parent]))
  if (parents.size < tags.length || !tags.every(({ keyword }) => reachesTop(keyword, parents))) throw invalid()
  return tags
}

function tagDefinition(input: unknown): TagDefinition {
  if (!isTag(input)) throw invalid()
  const { keyword, name, color, hidden, parent } = input
  return {
    keyword,
    name: name.trim().normalize(),
    color: color.toLowerCase(),
    ...(hidden && { hidden }),
    ...(parent && { parent }),
  }
}

/** Whether the way up from a tag stays inside the catalog and ends. */
function reachesTop(keyword: string, parents: Map<string, string | undefined>): boolean {
  const visited = new Set<string>()
  for (let tag: string | undefined = keyword; tag !== undefined; tag = parents.get(tag)) {
    if (visited.has(tag) || !parents.has(tag)) return false
    visited.add(tag)
  }
  return true
}

function invalid(): Failure {
  return new Failure(
    400,
    'INVALID_TAG_CATALOG',
    'Choose up to 500 valid, unique tags with names, colors and a non-circular hierarchy.',
  )
}
