/*
 * Shows where the words of a search occur in the given emails. `get` collects the words from the
 * filter once for subjects and once for bodies, then marks them in the texts of each readable
 * message.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { type DataType, requireAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { canReadMessage } from '../store/mailbox-access.ts'
import { wordsOf } from '../store/search-words.ts'
import { bodyText, headerText } from './email-query.ts'

const MAX_SNIPPETS = 100
const CONTEXT_LENGTH = 60
const MAX_SNIPPET_LENGTH = 255

export const searchSnippet: DataType = {
  name: 'SearchSnippet',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const emailIds = args.emailIds as string[] | undefined
      if (!emailIds) throw new MethodError('invalidArguments', 'Missing emailIds.')
      if (emailIds.length > MAX_SNIPPETS) throw new MethodError('requestTooLarge', 'Too many ids.')
      const inSubject = findSearchWords(args.filter, ['text', 'subject'])
      const inBody = findSearchWords(args.filter, ['text', 'body'])
      const list: JsonObject[] = []
      const notFound: string[] = []
      for (const id of emailIds) {
        const emailId = resolveId(id, context.createdIds)
        const message = account.messages.get(emailId)
        // A message that the user may not read is reported like one that doesn't exist.
        if (!message || !canReadMessage(account, message, context.user)) notFound.push(emailId)
        else {
          const subject = markMatches(headerText(message, 'Subject'), inSubject)
          list.push({ emailId, subject, preview: markMatches(bodyText(message), inBody) })
        }
      }
      return { accountId: account.id, list, notFound }
    },
  },
}

function findSearchWords(filter: unknown, names: string[]): Set<string> {
  // A negated condition names words that should be absent, so it has nothing to mark. Other
  // operators are searched to any depth, and their words are merged.
  if (!isObject(filter) || filter.operator === 'NOT') return new Set()
  const own = names.flatMap((name) => (typeof filter[name] === 'string' ? [...wordsOf(filter[name])] : []))
  const inner = Array.isArray(filter.conditions) ? filter.conditions : []
  return new Set([...own, ...inner.flatMap((condition) => [...findSearchWords(condition, names)])])
}

/** Returns the text around the first match as HTML, with all matches marked. Returns null without a match. */
function markMatches(text: string, words: ReadonlySet<string>): string | null {
  // Whitespace is collapsed first, because the positions below refer to this text.
  const plain = text.replace(/\s+/g, ' ').trim()
  const isMatch = (word: string) => [...wordsOf(word)].some((stem) => words.has(stem))
  const first = [...plain.matchAll(/[\p{L}\p{N}]+/gu)].find(([word]) => isMatch(word))
  if (!first) return null
  // Starts after a space, so that no word is cut. For a match at 100 the search begins at 40; a
  // space at 43 gives a start of 44.
  const start = first.index <= CONTEXT_LENGTH ? 0 : plain.indexOf(' ', first.index - CONTEXT_LENGTH) + 1
  // The cut comes before escaping, so it can't split an entity, and the resulting HTML can be
  // longer than the limit. Splitting with a group puts words at odd positions; they contain only
  // letters and digits and need no escaping.
  return plain
    .slice(start, start + MAX_SNIPPET_LENGTH)
    .split(/([\p{L}\p{N}]+)/u)
    .map((piece, index) => (index % 2 === 1 && isMatch(piece) ? `<mark>${piece}</mark>` : escapeHtml(piece)))
    .join('')
}

/**
 * The ampersand goes first, or those of the other two entities would be escaped again.
 */
const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
