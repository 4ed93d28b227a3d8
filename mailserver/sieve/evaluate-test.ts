/*
 * Decides whether a test of a parsed script holds for the message in the scope. evaluateTest picks
 * the function by name, and the functions for "not", "allof" and "anyof" call it again for their
 * inner tests. Most others collect texts from the message and hand them to compare, which matches
 * them with the keys. Evaluation can leave traces: wildcard matches are stored in the scope, and
 * "duplicate" is remembered by the environment.
 */
import { asLocalDate, asText } from '../../server/mime/headers.ts'
import { asAddresses, readContent, readText } from '../store/parsed-message.ts'
import { htmlToText } from '../store/preview.ts'
import { datePart } from './date-part.ts'
import { SIEVE_EXTENSIONS } from './extensions.ts'
import { matchValues } from './match-values.ts'
import type { Node } from './parse-script.ts'
import type { Scope } from './scope.ts'

const DAY = 24 * 60 * 60

type Evaluator = (test: Node, scope: Scope) => boolean

const evaluators: Record<string, Evaluator> = {
  true: () => true,
  false: () => false,
  // The parser makes sure that "not" has exactly one test.
  not: ({ tests }, scope) => !evaluateTest(tests[0]!, scope),
  // Evaluation stops at the first test that is false, or true for "anyof". Later tests then don't
  // store matches or remember duplicates.
  allof: ({ tests }, scope) => tests.every((test) => evaluateTest(test, scope)),
  anyof: ({ tests }, scope) => tests.some((test) => evaluateTest(test, scope)),
  exists: ({ args }, scope) => scope.texts(args[0]).every((name) => headers(scope, [name]).length > 0),
  // Both comparisons are strict, so a message of exactly the given size is neither over nor under
  // it.
  size: ({ args, tags }, { mail }) => (tags.has('over') ? mail.size > Number(args[0]) : mail.size < Number(args[0])),
  header: (test, scope) => compare(test, scope, headers(scope, scope.texts(test.args[0])).map(asText)),
  address: (test, scope) => {
    // One header can have several addresses, and each becomes a value of its own.
    const addresses = headers(scope, scope.texts(test.args[0])).flatMap(asAddresses)
    return compare(
      test,
      scope,
      addressParts(
        test,
        addresses.map(({ email }) => email),
      ),
    )
  },
  envelope: (test, scope) => {
    const { from, to } = scope.mail
    const envelopeAddresses = scope.texts(test.args[0]).map((part) => (part.toLowerCase() === 'from' ? from : to))
    return compare(test, scope, addressParts(test, envelopeAddresses))
  },
  body: (test, scope) => compare(test, scope, bodyTexts(test, scope)),
  string: (test, scope) => compare(test, scope, scope.texts(test.args[0])),
  hasflag: (test, scope) => {
    // The names of variables are an optional first argument. The keys stay last in either case.
    const names = test.args.length > 1 ? scope.texts(test.args[0]) : ['']
    return compare(
      test,
      scope,
      names.flatMap((name) => scope.flags.get(name.toLowerCase()) ?? []),
    )
  },
  date: (test, scope) => {
    // Only the first matching header counts. If it is absent or has no readable date, the test is
    // false.
    const [raw = ''] = headers(scope, scope.texts(test.args[0]))
    const time = asLocalDate(raw)
    // The offset at the end of the time, such as "+02:00", is what the tag "originalzone" asks
    // for. Without one, compareDate uses its default.
    return time !== null && compareDate(test, scope, time, /[+-]\d\d:\d\d$/.exec(time)?.[0])
  },
  currentdate: (test, scope) => compareDate(test, scope, new Date(scope.environment.now).toISOString()),
  duplicate: ({ tags }, scope) => {
    const name = tags.has('header') ? scope.text(tags.get('header')) : 'Message-ID'
    // An explicit "uniqueid" takes precedence over a header.
    const id = tags.has('uniqueid') ? scope.text(tags.get('uniqueid')) : (headers(scope, [name])[0] ?? '').trim()
    return scope.environment.isRepeated(
      `${scope.text(tags.get('handle'))}\n${id}`,
      Number(tags.get('seconds') ?? 7 * DAY),
    )
  },
  mailboxexists: ({ args }, scope) => scope.texts(args[0]).every(scope.environment.hasMailbox),
  mailboxidexists: ({ args }, scope) => scope.texts(args[0]).every(scope.environment.hasMailboxId),
  // The use is the last argument, possibly after a folder. "\Sent" is looked up as the role
  // "sent".
  specialuse_exists: ({ args }, scope) =>
    scope.texts(args.at(-1)).every((use) => scope.environment.hasRole(use.replace(/^\\/, '').toLowerCase())),
  ihave: ({ args }, scope) => scope.texts(args[0]).every((name) => SIEVE_EXTENSIONS.includes(name)),
}

export function evaluateTest(test: Node, scope: Scope): boolean {
  const tester = evaluators[test.name]
  // The grammar accepts some tests that have no function here, such as "spamtest". The delivery
  // catches this error and keeps the message in the Inbox.
  if (!tester) throw new Error(`The development mail server doesn't support the test "${test.name}".`)
  return tester(test, scope)
}

/** Compares values with the keys of a test, which are always its last argument. */
function compare(test: Node, scope: Scope, values: readonly string[]): boolean {
  const matches = matchValues(test, values, scope.texts(test.args.at(-1)))
  // Other kinds of comparison, and those that fail, leave the matches of an earlier test in place.
  if (matches && (test.tags.has('matches') || test.tags.has('regex'))) scope.matches = matches
  return matches !== undefined
}

function headers({ mail }: Scope, names: readonly string[]): string[] {
  // Header names are compared in any letter case. The results have the order of the message, not
  // of the requested names.
  const lowerCaseNames = names.map((name) => name.toLowerCase())
  return mail.parsed.root.headers
    .filter(({ name }) => lowerCaseNames.includes(name.toLowerCase()))
    .map(({ raw }) => raw)
}

function addressParts({ tags }: Node, addresses: readonly string[]): string[] {
  return addresses.flatMap((address) => {
    const [, local = address, domain = ''] = /^(.*)@([^@]*)$/.exec(address) ?? []
    const [user = '', detail] = local.split(/\+(.*)/s)
    if (tags.has('localpart')) return [local]
    if (tags.has('domain')) return [domain]
    if (tags.has('user')) return [user]
    if (tags.has('detail')) return detail === undefined ? [] : [detail]
    return [address]
  })
}

function bodyTexts({ tags }: Node, scope: Scope): string[] {
  const { root, parts } = scope.mail.parsed
  if (tags.has('raw')) return [root.encoded.toString()]
  if (tags.has('content')) {
    const types = scope.texts(tags.get('content')).map((type) => type.toLowerCase())
    // Parts with parts of their own are skipped, since their content is covered by the inner ones.
    const matchingParts = parts.filter(({ type, subParts }) => !subParts && types.some((one) => isOfType(type, one)))
    return matchingParts.map((part) =>
      part.type.startsWith('text/') ? readText(part).text : readContent(part).toString(),
    )
  }
  return parts
    .filter(({ type }) => type.startsWith('text/'))
    .map((part) => (part.type === 'text/html' ? htmlToText(readText(part).text) : readText(part).text))
}

function isOfType(type: string, requestedType: string): boolean {
  // A type without a slash stands for all its subtypes: "text" matches "text/plain". The slash
  // that is added keeps it from matching a longer type name.
  return (
    requestedType === '' ||
    type === requestedType ||
    (!requestedType.includes('/') && type.startsWith(`${requestedType}/`))
  )
}

function compareDate(test: Node, scope: Scope, time: string, originalZone = '+00:00'): boolean {
  // Scripts write zones as "+0200", which becomes "+02:00" here.
  const requestedZone = scope.text(test.tags.get('zone')).replace(/^([+-]\d\d)(\d\d)$/, '$1:$2')
  const zone = test.tags.has('originalzone') ? originalZone : requestedZone || '+00:00'
  // The name of the part stands directly before the keys. Counting from the end lets "date", which
  // has a header name in front, and "currentdate" share this code.
  const part = datePart(time, zone, scope.text(test.args.at(-2)))
  return part !== undefined && compare(test, scope, [part])
}
