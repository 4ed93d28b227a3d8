import { MethodError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { accountOf, type DataType } from '../protocol/context.ts'
import { knownId } from '../protocol/creation-ids.ts'
import { mayReadMessage } from '../store/access.ts'
import { wordsOf } from '../store/words.ts'
import { bodyText, headerText } from './email-query.ts'

const MOST_SNIPPETS = 100
const SHOWN_BEFORE = 60
const LONGEST = 255

export const searchSnippet: DataType = {
  name: 'SearchSnippet',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const emailIds = args.emailIds as string[] | undefined
      if (!emailIds) throw new MethodError('invalidArguments', 'Missing emailIds.')
      if (emailIds.length > MOST_SNIPPETS) throw new MethodError('requestTooLarge', 'Too many ids.')
      const inSubject = searchedWords(args.filter, ['text', 'subject'])
      const inBody = searchedWords(args.filter, ['text', 'body'])
      const list: JsonObject[] = []
      const notFound: string[] = []
      for (const id of emailIds) {
        const emailId = knownId(id, context.createdIds)
        const message = account.messages.get(emailId)
        if (!message || !mayReadMessage(account, message, context.user)) notFound.push(emailId)
        else {
          const subject = marked(headerText(message, 'Subject'), inSubject)
          list.push({ emailId, subject, preview: marked(bodyText(message), inBody) })
        }
      }
      return { accountId: account.id, list, notFound }
    },
  },
}

function searchedWords(filter: unknown, names: string[]): Set<string> {
  if (!isObject(filter) || filter.operator === 'NOT') return new Set()
  const own = names.flatMap((name) => (typeof filter[name] === 'string' ? [...wordsOf(filter[name])] : []))
  const inner = Array.isArray(filter.conditions) ? filter.conditions : []
  return new Set([...own, ...inner.flatMap((condition) => [...searchedWords(condition, names)])])
}

/** The text around the first hit as HTML, with each hit marked; null without one. */
function marked(text: string, words: ReadonlySet<string>): string | null {
  const plain = text.replace(/\s+/g, ' ').trim()
  const isHit = (word: string) => [...wordsOf(word)].some((stem) => words.has(stem))
  const first = [...plain.matchAll(/[\p{L}\p{N}]+/gu)].find(([word]) => isHit(word))
  if (!first) return null
  const start = first.index <= SHOWN_BEFORE ? 0 : plain.indexOf(' ', first.index - SHOWN_BEFORE) + 1
  return plain
    .slice(start, start + LONGEST)
    .split(/([\p{L}\p{N}]+)/u)
    .map((piece, index) => (index % 2 === 1 && isHit(piece) ? `<mark>${piece}</mark>` : escapeHtml(piece)))
    .join('')
}

const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
