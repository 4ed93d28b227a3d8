import { mkdirSync, mkdtempSync, readdirSync, rmdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { MergeView } from '../../../shared/contacts/contact-merges.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { emails, group, person } from '../testing.ts'
import { ContactImport } from '../transfer/contact-import.ts'
import { contactVCard } from '../transfer/contact-vcard.ts'
import { IMPORT_PROPERTY } from '../transfer/preserved-properties.ts'
import { ContactMerges } from './contact-merges.ts'
import { MergeJournal } from './merge-journal.ts'
import { contactMergePlan, MERGE_RULES } from './merge-plan.ts'
import { mergeRecoveryPlan } from './recovery-plan.ts'

const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
const service = await connectionFor(mail, anna)
const { contacts, id: accountId } = mail.account(anna.login)
const directory = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
/** As after a restart: nothing but the files is left. */
const merges = () => new ContactMerges(service, accountId, new MergeJournal(directory, Buffer.alloc(32, 1), Date.now))
beforeEach(() => {
  mail.faults.clear()
  mail.faults.switches.shuffleMembers = true
})
afterAll(() => mail.close())

let people = 0
/** Two cards of one person, and a group that names both. */
function duplicates(more: JsonObject = {}) {
  const number = ++people
  const add = (card: JsonObject) => contacts.addCard(['a'], structuredClone(card))
  const keeper = add(person(`Ann ${number}`, emails(`ann${number}@x.org`)))
  const other = add({ ...person(`Ann ${number}`, emails(`ann@work${number}.org`)), uid: `other ${number}`, ...more })
  const team = add(group(`Team ${number}`, [`Ann ${number}`, `other ${number}`]))
  return { ids: [keeper.id, other.id], keeperId: keeper.id, team, other }
}

async function prepared(selection: { ids: string[]; keeperId: string; choices?: JsonObject }): Promise<MergeView> {
  const { reviewHash } = await merges().review(selection)
  return merges().prepare(selection, reviewHash)
}

/** Goes on as the page does, until nothing is left or nothing moves. */
async function finished(view: MergeView): Promise<MergeView> {
  let now = view
  for (let tries = 0; tries < 20 && now.phase !== 'complete' && now.phase !== 'blocked'; tries++) {
    if (now.phase === 'updates-confirmed') {
      const { id, revision, reviewHash } = await merges().removalReview(now.id)
      now = await merges().approveRemoval(id, revision, reviewHash)
    }
    now = await merges()
      .step(now.id, now.revision)
      .catch(
        () =>
          merges()
            .history()
            .find(({ id }) => id === now.id)!,
      )
  }
  return now
}

const content = (id: string) => contacts.cards.get(id)?.content

test('two contacts become one, which their group names once, and the originals can be imported', async () => {
  const { ids, keeperId, team, other } = duplicates()
  const view = await prepared({ ids, keeperId })
  expect(view.steps.map(({ kind, status }) => [kind, status])).toEqual([
    ['update', 'waiting'],
    ['update', 'waiting'],
    ['destroy', 'waiting'],
  ])
  expect(await prepared({ ids, keeperId })).toEqual(view)
  await expect(merges().removalReview(view.id)).rejects.toMatchObject({ code: 'MERGE_REMOVAL_REVIEW' })
  expect((await finished(view)).phase).toBe('complete')
  expect(Object.keys(content(keeperId)!.emails as object)).toHaveLength(2)
  expect(content(team.id)!.members).toEqual({ [`Ann ${people}`]: true })
  expect(content(other.id)).toBeUndefined()

  const { text, count, selectedCount } = merges().backup(view.id)
  expect([count, selectedCount]).toEqual([3, 2])
  const { records } = await new ContactImport(service, accountId).prepare('json', text)
  expect(records).toHaveLength(3)
  const { id, revision } = merges().history().at(-1)!
  expect(merges().forget(id, revision)).toEqual({ removed: true })
})

test('the group of a phone, which names its members in its own way, has the one that is kept', async () => {
  const { ids, keeperId, other } = duplicates()
  const row = (name: string, value: string) => [`x-addressbookserver-${name}`, {}, 'unknown', value]
  const properties = [row('kind', 'group'), row('member', `urn:uuid:${other.content.uid}`)]
  const choir = contacts.addCard(['a'], { uid: `choir ${people}`, name: { full: 'Choir' }, vCard: { properties } })
  expect((await finished(await prepared({ ids, keeperId }))).phase).toBe('complete')
  const kept = row('member', `urn:uuid:${content(keeperId)!.uid}`)
  expect(content(choir.id)!.vCard).toMatchObject({ properties: expect.arrayContaining([kept]) })
})

test('of photos that are too large for one contact it is said that they are', async () => {
  const photo = (bytes: string) => ({ photo: { kind: 'photo', uri: `data:image/png;base64,${bytes.repeat(400_000)}` } })
  const { ids, keeperId, other } = duplicates({ media: photo('A') })
  Object.assign(content(keeperId)!, { media: photo('B') })
  const { phase, notice } = await finished(await prepared({ ids, keeperId }))
  expect([phase, notice]).toEqual(['blocked', expect.stringContaining('photos of these contacts are too large')])
  expect(content(other.id)).toBeDefined()
})

test('the twenty-first makes the oldest that has ended leave the history, never one that goes on', async () => {
  const own = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
  const merges = () => new ContactMerges(service, accountId, new MergeJournal(own, Buffer.alloc(32, 1), Date.now))
  const begun: MergeView[] = []
  for (let count = 0; count < 21; count++) {
    const { ids, keeperId } = duplicates()
    const { reviewHash } = await merges().review({ ids, keeperId })
    const view = await merges().prepare({ ids, keeperId }, reviewHash)
    begun.push(view)
    if (count > 0) merges().abandon(view.id, view.revision)
  }
  const left = merges().history()
  expect(left.map(({ id }) => id)).toEqual(begun.filter((_, index) => index !== 1).map(({ id }) => id))
})

test.each<[string, Fault]>([
  ['a lost answer to the first write', { at: 'ContactCard/set', effect: 'apply-then-drop' }],
  ['a lost answer to the second write', { at: 'ContactCard/set', skip: 1, effect: 'apply-then-drop' }],
  ['a lost answer to the removal', { at: 'ContactCard/set', skip: 2, effect: 'apply-then-drop' }],
  ['a lost read after a write', { at: 'ContactCard/get', skip: 6, effect: 'drop', times: 2 }],
])('%s ends in one contact all the same, and nothing is written twice', async (_, fault) => {
  const { ids, keeperId, team } = duplicates()
  const view = await prepared({ ids, keeperId })
  const writes = () => mail.seen.filter(({ at }) => at === 'ContactCard/set').length
  const before = writes()
  mail.faults.add(fault)
  expect((await finished(view)).phase).toBe('complete')
  expect(writes() - before).toBe(3)
  expect(content(team.id)!.members).toEqual({ [`Ann ${people}`]: true })
})

test('a write that never arrived is not sent again, but can be ended and begun anew', async () => {
  const { ids, keeperId } = duplicates()
  const view = await prepared({ ids, keeperId })
  mail.faults.add({ at: 'ContactCard/set', effect: 'drop' })
  const open = await merges().step(view.id, view.revision)
  expect(open).toMatchObject({ phase: 'pending', notice: expect.stringContaining('This step is not confirmed.') })
  expect(await merges().step(open.id, open.revision)).toMatchObject({ phase: 'pending', revision: open.revision })
  expect(merges().abandon(open.id, open.revision)).toMatchObject({ phase: 'abandoned' })
  expect((await finished(await prepared({ ids, keeperId }))).phase).toBe('complete')
})

test('a copy from another address book goes first, then the kept contact takes its place there', async () => {
  const club = contacts.addBook({ name: 'Club', description: null, sortOrder: 0, isSubscribed: true })
  const keeper = contacts.addCard(['a'], person('Twin', emails('twin@x.org')))
  const copy = contacts.addCard([club.id], person('Twin', emails('twin@work.org')))
  const team = contacts.addCard(['a'], group('Twins', ['Twin']))
  const ids = [keeper.id, copy.id]
  const view = await finished(await prepared({ ids, keeperId: keeper.id }))
  expect(view).toMatchObject({
    phase: 'complete',
    steps: [{ kind: 'update' }, { kind: 'destroy' }, { kind: 'update' }],
  })
  expect([...keeper.addressBookIds].sort()).toEqual(['a', club.id])
  expect([Object.keys(content(keeper.id)!.emails as object).length, content(copy.id)]).toEqual([2, undefined])
  expect(content(team.id)!.members).toEqual({ Twin: true })
})

test('what could not be noted is not taken for noted', async () => {
  const own = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
  const stored = new ContactMerges(service, accountId, new MergeJournal(own, Buffer.alloc(32, 1), Date.now))
  const selection = duplicates()
  const { reviewHash } = await stored.review(selection)
  const { id, revision } = await stored.prepare(selection, reviewHash)
  const inTheWay = join(own, `${readdirSync(own)[0]}.tmp`)
  mkdirSync(inTheWay)
  expect(() => stored.abandon(id, revision)).toThrow('could not be read or saved')
  expect(stored.history()).toMatchObject([{ id, revision, phase: 'reviewed' }])
  rmdirSync(inTheWay)
  expect(stored.abandon(id, revision).phase).toBe('abandoned')
})

test('in a shared address book from which nobody else may delete a merge is refused before it begins', async () => {
  const { ids, keeperId } = duplicates()
  const rights = { mayRead: true, mayWrite: true, mayDelete: false, mayShare: false }
  const { shareWith } = contacts.books.get('a')!
  shareWith.set(mail.account(ben.login).id, rights)
  const journal = new MergeJournal(directory, Buffer.alloc(32, 1), Date.now)
  const guest = new ContactMerges(await connectionFor(mail, ben), accountId, journal)
  const refusal = { code: 'MERGE_PERMISSION', message: expect.stringContaining('You may not delete contacts') }
  await expect(guest.review({ ids, keeperId })).rejects.toMatchObject(refusal)
  shareWith.set(mail.account(ben.login).id, { ...rights, mayDelete: true })
  await expect(guest.review({ ids, keeperId })).resolves.toMatchObject({ keeperId })
})

async function imported(uid: string, ...lines: string[]): Promise<string> {
  const files = new ContactImport(service, accountId)
  const card = ['BEGIN:VCARD', 'VERSION:3.0', `UID:${uid}`, 'N:Berg;Una;;;', ...lines, 'END:VCARD', ''].join('\r\n')
  const { items } = await files.preview([{ content: card }], 'a')
  const { id } = await files.import({ ...items[0], bookId: 'a', mode: 'create', existing: undefined })
  return id
}

test('what phones have joined stays together, and apart from what another contact joined under the same name', async () => {
  const dated = (day: string, label: string, group: string) => [
    `${group}.X-ABDATE:${day}`,
    `${group}.X-ABLabel:${label}`,
  ]
  const twice = ['item2.TEL:1', 'item2.X-ABLabel:Boat', 'item3.TEL:1', 'item3.X-ABLabel:Boat']
  const shared = ['item4.EMAIL:a@x.org', 'item4.TITLE:Cook', 'item4.X-ABLabel:Club']
  const related = ['item5.RELATED;VALUE=text:Bo', 'item5.X-ABLabel:Brother']
  const keeperId = await imported('joined', ...twice, ...dated('2001-01-01', 'Moved', 'item1'), ...shared, ...related)
  const other = await imported(
    'joined 2',
    ...dated('2002-02-02', 'Moved', 'item2'),
    'item1.TEL:2',
    'item1.X-ABLabel:Shed',
  )
  const view = await prepared({ ids: [keeperId, other], keeperId })
  expect((await finished(view)).phase).toBe('complete')

  const text = contactVCard(content(keeperId)!).toLowerCase()
  const groups = Map.groupBy(text.matchAll(/^([\w-]+)\.([\w-]+)[^:]*:(.*)\r$/gm), ([, group]) => group)
  const joined = [...groups.values()].map((lines) => lines.map(([, , name, value]) => `${name}:${value}`).sort())
  expect(joined.sort()).toEqual(
    [
      ['tel:1', 'x-ablabel:boat'],
      ['tel:2', 'x-ablabel:shed'],
      ['x-abdate:2001-01-01', 'x-ablabel:moved'],
      ['x-abdate:2002-02-02', 'x-ablabel:moved'],
      ['email:a@x.org', 'x-ablabel:club'],
      ['title:cook', 'x-ablabel:club'],
      ['related:bo', 'x-ablabel:brother'],
    ]
      .map((lines) => lines.toSorted())
      .sort(),
  )
})

test('contacts that other programs wrote are merged with all they have', async () => {
  const keeperId = await imported('una', 'item1.TEL:1', 'item1.X-ABLabel:Boat', 'X-SHOE:39', 'KEY:https://x.org/1')
  const other = await imported(
    'una 2',
    'FN:Berg Una',
    'item1.TEL:2',
    'item1.X-ABLabel:Shed',
    'X-HAT:57',
    'KEY:https://x.org/2',
  )
  const review = await merges().review({ ids: [keeperId, other], keeperId })
  expect(review.conflicts).toEqual([])
  expect((await finished(await prepared({ ids: [keeperId, other], keeperId }))).phase).toBe('complete')
  const { phones, vCard, cryptoKeys } = content(keeperId)!
  expect(Object.keys(cryptoKeys as object)).toHaveLength(2)
  expect(Object.values(phones as object)).toMatchObject([{ label: 'Boat' }, { label: 'Shed' }])
  expect((vCard as { properties: unknown[][] }).properties.map(([name]) => name)).toEqual(
    expect.arrayContaining(['x-shoe', 'x-hat']),
  )
})

test('a merge ends also where the name that goes had a translation', async () => {
  const { ids, keeperId, other } = duplicates({ name: { full: 'Anna' } })
  const addresses = { [crypto.randomUUID()]: { full: 'Lake 5' } }
  Object.assign(content(keeperId)!, { addresses, localizations: { ja: { 'name/full': 'アン' } } })
  expect((await finished(await prepared({ ids, keeperId, choices: { name: other.id } }))).phase).toBe('complete')
})

test('whatever else changes in the account is no reason to stop', async () => {
  const { ids, keeperId, team } = duplicates()
  let calls = 0
  mail.faults.meanwhile = () => {
    if (++calls % 4 === 0) contacts.addCard(['a'], person(`Other ${calls}`))
  }
  expect((await finished(await prepared({ ids, keeperId }))).phase).toBe('complete')
  expect(content(team.id)!.members).toEqual({ [`Ann ${people}`]: true })
})

test('somebody else who changes a contact, or points at one that goes, stops the merge', async () => {
  const { ids, keeperId, other } = duplicates()
  const { reviewHash } = await merges().review({ ids, keeperId })
  contacts.addCard(['a'], group('Late', [other.content.uid as string]))
  await expect(merges().prepare({ ids, keeperId }, reviewHash)).rejects.toMatchObject({ code: 'MERGE_CHANGED' })
  const view = await prepared({ ids, keeperId })
  contacts.addCard(['a'], group('Later', [other.content.uid as string]))
  await expect(merges().step(view.id, view.revision)).rejects.toMatchObject({ code: 'MERGE_CHANGED' })
})

describe('the plan', () => {
  const card = (id: string, more: JsonObject) => ({ id, uid: `u${id}`, ...more })
  const desired = (a: JsonObject, b: JsonObject, choices = {}) =>
    contactMergePlan([card('1', a), card('2', b)], '1', choices)

  test('keeps every different entry, with what points at it', () => {
    const plan = desired(
      { organizations: { o: { name: 'Pond' } }, emails: { e: { address: 'a' } } },
      {
        organizations: { o: { name: 'Lake' } },
        emails: { e: { address: 'b' }, f: { address: 'a' } },
        titles: { t: { name: 'Boss', organizationId: 'o' } },
        localizations: { de: { 'organizations/o/name': 'See' } },
      },
    )
    expect(plan.desired).toMatchObject({
      uid: 'u1',
      organizations: { o: { name: 'Pond' }, merge_1_1: { name: 'Lake' } },
      emails: { e: { address: 'a' }, merge_1_1: { address: 'b' } },
      titles: { t: { organizationId: 'merge_1_1' } },
      localizations: { de: { 'organizations/merge_1_1/name': 'See' } },
    })
    expect(plan).toMatchObject({ complete: true, sourceIds: ['2'] })
  })

  test('keeps a number, an address and a day once that two versions have written in two ways', () => {
    const day = { kind: 'birth', date: { month: 4, day: 1 } }
    const one = {
      phones: { p: { number: '1', label: 'Mobile' } },
      emails: { e: { address: 'a', label: 'Work' } },
      anniversaries: { b: day },
    }
    const other = {
      phones: { p: { number: '1', features: { mobile: true } } },
      emails: { e: { address: 'a', contexts: { work: true } } },
      anniversaries: { b: { ...day, date: { year: 1604, ...day.date } } },
    }
    expect(desired(one, other).desired).toMatchObject(one)
    expect(desired(other, one).desired).toMatchObject(other)
    expect(Object.values(desired(one, other).renames[1]!)).toEqual([{ e: 'e' }, { p: 'p' }, { b: 'b' }])
  })

  test('asks nobody which import has written a contact', () => {
    const shoe = ['x-shoe', {}, 'text', '39']
    const imported = (id: string, ...rows: unknown[]) => ({
      vCard: { properties: [...rows, [IMPORT_PROPERTY, {}, 'text', id]] },
    })
    const plan = desired(imported('first'), imported('second', shoe))
    expect(plan).toMatchObject({ conflicts: [], desired: imported('first', shoe) })
  })

  test.each([
    [{ full: 'Ann Fox' }, { full: 'Ann Fox', isOrdered: true, components: [{ kind: 'given', value: 'Ann' }] }],
    [{ full: '' }, { full: 'Ann Fox' }],
    [{ full: 'Ann Fox' }, { full: 'Ann Fox' }],
  ])('takes of the names %j and %j the one that says more', (less, more) => {
    for (const [a, b] of [
      [less, more],
      [more, less],
    ])
      expect(desired({ name: a }, { name: b })).toMatchObject({ conflicts: [], desired: { name: more } })
  })

  test.each([
    [3, 'u1'],
    [MERGE_RULES, 'urn:uuid:u1'],
  ])('by rules %d puts %s into a group, so that a merge that was stored with them stays readable', (rules, uid) => {
    const cards = [card('1', {}), { ...card('2', {}), uid: 'urn:uuid:u2' }]
    const references = [card('3', { kind: 'group', members: { 'urn:uuid:u2': true } })]
    const plan = mergeRecoveryPlan({ cards, keeperId: '1', choices: {}, references, rules })
    expect(plan.references[0]?.patch).toEqual({ members: { [uid]: true } })
  })

  test('decides no disagreement by itself', () => {
    const translated = { name: { full: 'Anna' }, localizations: { de: { 'name/full': 'Änne' } }, prodId: 'b' }
    const open = desired({ name: { full: 'Ann' }, prodId: 'a' }, translated)
    expect(open.conflicts).toMatchObject([
      { key: 'name', label: 'Name and its translations', selected: null },
      { key: 'prodId', label: 'prodId', options: [{ value: 'a' }, { value: 'b' }] },
    ])
    expect(open).toMatchObject({ complete: false, desired: { name: { full: 'Ann' }, prodId: 'a' } })
    const decided = desired({ name: { full: 'Ann' }, prodId: 'a' }, translated, { name: '2', prodId: '2' })
    expect(decided).toMatchObject({ complete: true, desired: translated })
    expect(() => desired({ prodId: 'a' }, { prodId: 'a' }, { prodId: '2' })).toThrow('no longer matches a conflict')
    expect(() => desired({ kind: 'group' }, { kind: 'group' })).toThrow('Merge contacts of the same type.')
  })
})
