/*
 * Decides whether a test of a script holds for the arriving message. The function holds finds the
 * tester by name, and "not", "allof" and "anyof" call it again for their inner tests. Testers that
 * look at texts gather the candidates and pass them to compare, which matches them against the
 * keys. A successful wildcard match is written to the scope, where later texts can refer to it, so
 * the order of evaluation matters.
 */
import { asLocalDate, asText } from '../../server/mime/headers.ts'
import { asAddresses, content, contentText } from '../store/parsed-message.ts'
import { htmlToText } from '../store/preview.ts'
import { datePart } from './date-parts.ts'
import { SIEVE_EXTENSIONS } from './extensions.ts'
import { matched } from './match.ts'
import type { Node } from './parse.ts'
import type { Scope } from './scope.ts'

const DAY = 24 * 60 * 60

type Tester = (test: Node, scope: Scope) => boolean

const testers: Record<string, Tester> = {
  true: () => true,
  false: () => false,
  not: ({ tests }, scope) => !holds(tests[0]!, scope),
  // Stops at the first test that fails, as "anyof" stops at the first that holds. Later tests then
  // neither replace the matches nor count as a check for duplicates.
  allof: ({ tests }, scope) => tests.every((test) => holds(test, scope)),
  anyof: ({ tests }, scope) => tests.some((test) => holds(test, scope)),
  exists: ({ args }, scope) => scope.texts(args[0]).every((name) => headers(scope, [name]).length > 0),
  // Both comparisons are strict: a message of exactly 1024 bytes is neither over nor under 1K.
  size: ({ args, tags }, { arrival }) =>
    tags.has('over') ? arrival.size > Number(args[0]) : arrival.size < Number(args[0]),
  header: (test, scope) => compare(test, scope, headers(scope, scope.texts(test.args[0])).map(asText)),
  address: (test, scope) => {
    const found = headers(scope, scope.texts(test.args[0])).flatMap(asAddresses)
    return compare(
      test,
      scope,
      addressParts(
        test,
        found.map(({ email }) => email),
      ),
    )
  },
  envelope: (test, scope) => {
    const { from, to } = scope.arrival
    const wanted = scope.texts(test.args[0]).map((part) => (part.toLowerCase() === 'from' ? from : to))
    return compare(test, scope, addressParts(test, wanted))
  },
  body: (test, scope) => compare(test, scope, bodyTexts(test, scope)),
  string: (test, scope) => compare(test, scope, scope.texts(test.args[0])),
  hasflag: (test, scope) => {
    // With one argument only the keys are given, so the flags under the empty name are tested.
    const names = test.args.length > 1 ? scope.texts(test.args[0]) : ['']
    return compare(
      test,
      scope,
      names.flatMap((name) => scope.flags.get(name.toLowerCase()) ?? []),
    )
  },
  date: (test, scope) => {
    const [raw = ''] = headers(scope, scope.texts(test.args[0]))
    const time = asLocalDate(raw)
    // The offset at the end of the time is the original zone. If there is none, the default of
    // compareDate applies.
    return time !== null && compareDate(test, scope, time, /[+-]\d\d:\d\d$/.exec(time)?.[0])
  },
  currentdate: (test, scope) => compareDate(test, scope, new Date(scope.around.now).toISOString()),
  duplicate: ({ tags }, scope) => {
    const name = tags.has('header') ? scope.text(tags.get('header')) : 'Message-ID'
    const id = tags.has('uniqueid') ? scope.text(tags.get('uniqueid')) : (headers(scope, [name])[0] ?? '').trim()
    // The handle is part of the id, so the same message can be checked separately under two
    // handles. The default period is 7 days, or 604800 seconds.
    return scope.around.isRepeated(`${scope.text(tags.get('handle'))}\n${id}`, Number(tags.get('seconds') ?? 7 * DAY))
  },
  // The function is passed without its object, so an implementation mustn't rely on "this".
  mailboxexists: ({ args }, scope) => scope.texts(args[0]).every(scope.around.hasMailbox),
  mailboxidexists: ({ args }, scope) => scope.texts(args[0]).every(scope.around.hasMailboxId),
  specialuse_exists: ({ args }, scope) =>
    scope.texts(args.at(-1)).every((use) => scope.around.hasRole(use.replace(/^\\/, '').toLowerCase())),
  ihave: ({ args }, scope) => scope.texts(args[0]).every((name) => SIEVE_EXTENSIONS.includes(name)),
}

export function holds(test: Node, scope: Scope): boolean {
  const tester = testers[test.name]
  // Throws rather than returning false, which "not" would turn into true.
  if (!tester) throw new Error(`The development mail server does not carry out the test "${test.name}".`)
  return tester(test, scope)
}

/** The keys are always the last argument. */
function compare(test: Node, scope: Scope, values: readonly string[]): boolean {
  // The keys are expanded before the matches are replaced, so they can still refer to those of an
  // earlier test.
  const found = matched(test, values, scope.texts(test.args.at(-1)))
  if (found && (test.tags.has('matches') || test.tags.has('regex'))) scope.matches = found
  return found !== undefined
}

function headers({ arrival }: Scope, names: readonly string[]): string[] {
  const wanted = names.map((name) => name.toLowerCase())
  // The result follows the order of the message, not that of the names, and has the raw values.
  // Decoding is up to the caller.
  return arrival.parsed.root.headers.filter(({ name }) => wanted.includes(name.toLowerCase())).map(({ raw }) => raw)
}

function addressParts({ tags }: Node, addresses: readonly string[]): string[] {
  return addresses.flatMap((address) => {
    const [, local = address, domain = ''] = /^(.*)@([^@]*)$/.exec(address) ?? []
    // Splits at the first plus: "cleo+news" gives "cleo" and "news", and "a+b+c" gives "a" and
    // "b+c". Without a plus the detail is undefined, so that "detail" yields no value at all
    // instead of an empty one.
    const [user = '', detail] = local.split(/\+(.*)/s)
    if (tags.has('localpart')) return [local]
    if (tags.has('domain')) return [domain]
    if (tags.has('user')) return [user]
    if (tags.has('detail')) return detail === undefined ? [] : [detail]
    return [address]
  })
}

function bodyTexts({ tags }: Node, scope: Scope): string[] {
  const { root, parts } = scope.arrival.parsed
  if (tags.has('raw')) return [root.encoded.toString()]
  if (tags.has('content')) {
    const types = scope.texts(tags.get('content')).map((type) => type.toLowerCase())
    // Parts that only contain other parts are left out, as their subparts are in the list
    // themselves.
    const wanted = parts.filter(({ type, subParts }) => !subParts && types.some((one) => isOfType(type, one)))
    return wanted.map((part) => (part.type.startsWith('text/') ? contentText(part).text : content(part).toString()))
  }
  return parts
    .filter(({ type }) => type.startsWith('text/'))
    .map((part) => (part.type === 'text/html' ? htmlToText(contentText(part).text) : contentText(part).text))
}

function isOfType(type: string, wanted: string): boolean {
  // An empty type fits every part, "text" fits "text/plain", and a type with a slash must be
  // equal.
  return wanted === '' || type === wanted || (!wanted.includes('/') && type.startsWith(`${wanted}/`))
}

function compareDate(test: Node, scope: Scope, time: string, originalZone = '+00:00'): boolean {
  // Brings a zone such as "+0100" into the form "+01:00". Without a zone, UTC applies.
  const given = scope.text(test.tags.get('zone')).replace(/^([+-]\d\d)(\d\d)$/, '$1:$2')
  const zone = test.tags.has('originalzone') ? originalZone : given || '+00:00'
  // Counted from the end, as "date" has the header name as an additional first argument and
  // "currentdate" doesn't.
  const part = datePart(time, zone, scope.text(test.args.at(-2)))
  return part !== undefined && compare(test, scope, [part])
}
