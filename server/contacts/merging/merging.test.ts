/*
 * Runs contact merges against a mail server in the same process, from review to removal, and
 * checks the merge plan separately as a pure function. The usual path is review, prepare, repeated
 * steps, a separate approval of the removal, and further steps until the merge is complete. Faults
 * injected into the server show what happens when responses or writes are lost. The server, the
 * address book and the default journal directory are shared by the tests, so contacts need
 * distinct names and uids.
 */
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
import { contactSummary } from '../cards/contact-summary.ts'
import { emails, group, person } from '../testing.ts'
import { ContactImport } from '../transfer/contact-import.ts'
import { contactVCard } from '../transfer/contact-vcard.ts'
import { IMPORT_MARKER } from '../transfer/preserved-properties.ts'
import { ContactMerges } from './contact-merges.ts'
import { MergeJournal } from './merge-journal.ts'
import { contactMergePlan, MERGE_RULES_VERSION } from './merge-plan.ts'
import { hashedRecoveryPlan, mergeRecoveryPlan } from './recovery-plan.ts'

/**
 * Started once for the whole file. Cards, shares and the list of seen requests therefore carry
 * over from test to test.
 */
const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
const connection = await connectionFor(mail, anna)
/**
 * Direct access to the stored contacts lets tests prepare and inspect cards without sending
 * requests, which would count towards faults and `mail.seen`.
 */
const { contacts, id: accountId } = mail.account(anna.login)
const directory = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
/** Each call simulates a restart: only the stored files remain. */
const merges = () =>
  new ContactMerges(connection, accountId, new MergeJournal(directory, Buffer.alloc(32, 1), Date.now))
beforeEach(() => {
  // A fault that one test did not use up would otherwise strike in the next one.
  mail.faults.clear()
  mail.faults.switches.shuffleMembers = true
})
afterAll(() => mail.close())

/**
 * Never reset, because the address book is shared: a repeated uid would make references from an
 * earlier test's group match.
 */
let people = 0
/** Two cards of the same person, and a group with both as members. */
function duplicates(more: JsonObject = {}) {
  const number = ++people
  // The clone keeps later changes to a stored card from reaching the object that was passed in.
  const add = (card: JsonObject) => contacts.addCard(['a'], structuredClone(card))
  const keeper = add(person(`Ann ${number}`, emails(`ann${number}@x.org`)))
  // The tests rely on the uid of a person being the name, so the second card needs its own uid.
  // `more` is spread last and can replace any property, such as the name.
  const other = add({ ...person(`Ann ${number}`, emails(`ann@work${number}.org`)), uid: `other ${number}`, ...more })
  const team = add(group(`Team ${number}`, [`Ann ${number}`, `other ${number}`]))
  return { ids: [keeper.id, other.id], keeperId: keeper.id, keeperUid: `Ann ${number}`, team, other }
}

/**
 * The hash has to come from a review of the same selection. Review and prepare use separate
 * instances, so nothing held in memory can connect them.
 */
async function prepareMerge(selection: { ids: string[]; keeperId: string; choices?: JsonObject }): Promise<MergeView> {
  const { reviewHash } = await merges().review(selection)
  return merges().prepare(selection, reviewHash)
}

/** Continues the merge as the page does until it is complete or blocked. */
async function finishMerge(view: MergeView): Promise<MergeView> {
  let current = view
  // The limit of 20 lets a merge that stays pending end in a failed assertion instead of an
  // endless loop.
  for (let tries = 0; tries < 20 && current.phase !== 'complete' && current.phase !== 'blocked'; tries++) {
    // The removal needs an approval of its own. Approving returns a new view, whose revision the
    // step below has to use.
    if (current.phase === 'updates-confirmed') {
      const { id, revision, reviewHash } = await merges().removalReview(current.id)
      current = await merges().approveRemoval(id, revision, reviewHash)
    }
    // After a rejected step the outcome is unknown here, so the stored state is read again and the
    // next round continues from its revision.
    current = await merges()
      .step(current.id, current.revision)
      .catch(
        () =>
          merges()
            .history()
            .find(({ id }) => id === current.id)!,
      )
  }
  return current
}

/**
 * Undefined once the card has been removed from the server.
 */
const content = (id: string) => contacts.cards.get(id)?.content

test('two contacts are merged, their group contains the result once, and the originals can be imported', async () => {
  const { ids, keeperId, keeperUid, team, other } = duplicates()
  const view = await prepareMerge({ ids, keeperId })
  // The updates are for the kept contact and the group, and the removal is for the other card.
  // Both contacts are in book `a`, so no later update is needed to add a book.
  expect(view.steps.map(({ kind, status }) => [kind, status])).toEqual([
    ['update', 'waiting'],
    ['update', 'waiting'],
    ['destroy', 'waiting'],
  ])
  // Preparing the same selection again returns the existing merge and does not add a second one.
  expect(await prepareMerge({ ids, keeperId })).toEqual(view)
  // No update has been written yet, so the removal can't be reviewed.
  await expect(merges().removalReview(view.id)).rejects.toMatchObject({ code: 'MERGE_REMOVAL_REVIEW' })
  expect((await finishMerge(view)).phase).toBe('complete')
  expect(Object.keys(content(keeperId)!.emails as object)).toHaveLength(2)
  // The old uid is replaced by the kept one, which was already a member. The two entries become
  // one.
  expect(content(team.id)!.members).toEqual({ [keeperUid]: true })
  expect(content(other.id)).toBeUndefined()

  const { text, count, selectedCount } = merges().backup(view.id)
  // The three cards are the two contacts and the group that changes with them; two of them were
  // selected.
  expect([count, selectedCount]).toEqual([3, 2])
  const { records } = await new ContactImport(connection, accountId).prepare('json', text)
  expect(records).toHaveLength(3)
  // Each change gives the merge a new revision, so the one in `view` is outdated by now. The
  // latest merge is last in the history.
  const { id, revision } = merges().history().at(-1)!
  expect(merges().forget(id, revision)).toEqual({ removed: true })
})

test('an Apple group, which stores uids in another form, contains the merged contact', async () => {
  const { ids, keeperId, other } = duplicates()
  const row = (name: string, value: string) => [`x-addressbookserver-${name}`, {}, 'unknown', value]
  // The card stores its uid without a prefix, but the group refers to it with `urn:uuid:`.
  // Comparing the plain strings would miss this reference.
  const properties = [row('kind', 'group'), row('member', `urn:uuid:${other.content.uid}`)]
  const choir = contacts.addCard(['a'], { uid: 'choir', name: { full: 'Choir' }, vCard: { properties } })
  expect((await finishMerge(await prepareMerge({ ids, keeperId }))).phase).toBe('complete')
  // The group must keep its own notation, so the uid of the kept contact is expected with the
  // prefix as well.
  const kept = row('member', `urn:uuid:${content(keeperId)!.uid}`)
  expect(content(choir.id)!.vCard).toMatchObject({ properties: expect.arrayContaining([kept]) })
})

test('if the photos are too large together, the notice says so', async () => {
  // 400,000 base64 characters are 300,000 bytes. The photos use different letters, as equal ones
  // could be merged into a single photo.
  const photo = (bytes: string) => ({ photo: { kind: 'photo', uri: `data:image/png;base64,${bytes.repeat(400_000)}` } })
  const { ids, keeperId, other } = duplicates({ media: photo('A') })
  // `duplicates` passes extra properties to the second card alone, so the photo of the kept
  // contact is added in the store.
  Object.assign(content(keeperId)!, { media: photo('B') })
  const { phase, notice } = await finishMerge(await prepareMerge({ ids, keeperId }))
  expect([phase, notice]).toEqual(['blocked', expect.stringContaining('photos of these contacts are too large')])
  // The duplicate is removed after the kept contact has been updated, so a blocked update leaves
  // it in place.
  expect(content(other.id)).toBeDefined()
})

test('a new merge replaces the oldest finished one in a full history, never an unfinished one', () => {
  // A directory of its own keeps merges of other tests out of the count.
  const otherDirectory = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
  const journal = () => new MergeJournal(otherDirectory, Buffer.alloc(32, 1), Date.now)
  const scope = ['https://x.org', anna.login, accountId] as const
  // The first merge stays unfinished and the other 20 are abandoned. With 20 entries stored,
  // preparing the last one makes room by dropping index 1, the oldest finished merge, although
  // index 0 is older.
  const allIds = Array.from({ length: 21 }, (_, number) => {
    const cards = [`a${number}`, `b${number}`].map((id) => ({ id, uid: id }))
    // The ids differ in each round, so every plan is a merge of its own and not a repetition of an
    // earlier one.
    const plan = hashedRecoveryPlan({ cards, keeperId: cards[0]!.id, choices: {}, references: [] })
    const { id, revision } = journal().prepare(scope, plan)
    if (number > 0) journal().abandon(scope, id, revision)
    return id
  })
  const history = journal().list(scope)
  expect(history.map(({ id }) => id)).toEqual(allIds.filter((_, index) => index !== 1))
})

test('the history follows a user who gets another name', () => {
  const journal = new MergeJournal(mkdtempSync(join(tmpdir(), 'tavro-merges-')), Buffer.alloc(32, 1), Date.now)
  // Only the name differs between the two scopes; server and account stay the same.
  const scopeOf = (name: string) => ['https://x.org', name, accountId] as const
  const cards = ['a', 'b'].map((id) => ({ id, uid: id }))
  const item = journal.prepare(
    scopeOf('ann'),
    hashedRecoveryPlan({ cards, keeperId: 'a', choices: {}, references: [] }),
  )
  // Another browser has signed in with the new name.
  expect(journal.list(scopeOf('ann.berg'))).toEqual([])
  // The list for the new name has already been read as empty. The move must still make the item
  // appear there, unchanged.
  journal.move(scopeOf('ann'), scopeOf('ann.berg'))
  expect(journal.list(scopeOf('ann.berg'))).toEqual([item])
})

// `skip` lets that many calls pass first. The writes come in the order kept contact, group,
// removal, so 0, 1 and 2 select one of them each. With `apply-then-drop` the server makes the
// change but the response is lost.
test.each<[string, Fault]>([
  ['a lost response to the first write', { at: 'ContactCard/set', effect: 'apply-then-drop' }],
  ['a lost response to the second write', { at: 'ContactCard/set', skip: 1, effect: 'apply-then-drop' }],
  ['a lost response to the removal', { at: 'ContactCard/set', skip: 2, effect: 'apply-then-drop' }],
  ['a failed read after a write', { at: 'ContactCard/get', skip: 6, effect: 'drop', times: 2 }],
])('after %s the merge is completed, and nothing is written twice', async (_, fault) => {
  const { ids, keeperId, keeperUid, team } = duplicates()
  const view = await prepareMerge({ ids, keeperId })
  const writes = () => mail.seen.filter(({ at }) => at === 'ContactCard/set').length
  // `mail.seen` also contains the writes of earlier tests, so the difference is what counts.
  const before = writes()
  // Added after preparing, so that the reads of review and prepare don't use up the `skip` count.
  mail.faults.add(fault)
  expect((await finishMerge(view)).phase).toBe('complete')
  // One write each for the kept contact, the group and the removal. A fourth would mean that a
  // write was repeated after its response was lost.
  expect(writes() - before).toBe(3)
  expect(content(team.id)!.members).toEqual({ [keeperUid]: true })
})

test('a write that never arrived is not sent again, but the merge can be abandoned and started again', async () => {
  const { ids, keeperId } = duplicates()
  const view = await prepareMerge({ ids, keeperId })
  // Unlike `apply-then-drop`, this loses the request before the server changes anything. The merge
  // sees no response in either case.
  mail.faults.add({ at: 'ContactCard/set', effect: 'drop' })
  const pending = await merges().step(view.id, view.revision)
  expect(pending).toMatchObject({ phase: 'pending', notice: expect.stringContaining('This step is not confirmed.') })
  // A further step checks again but leaves the revision as it was, since nothing new is known.
  expect(await merges().step(pending.id, pending.revision)).toMatchObject({
    phase: 'pending',
    revision: pending.revision,
  })
  expect(merges().abandon(pending.id, pending.revision)).toMatchObject({ phase: 'abandoned' })
  // The lost write changed nothing, so the same two contacts can be planned afresh.
  expect((await finishMerge(await prepareMerge({ ids, keeperId }))).phase).toBe('complete')
})

test('a copy in another address book is removed before the merged contact is added there', async () => {
  const club = contacts.addBook({ name: 'Club', description: null, sortOrder: 0, isSubscribed: true })
  const keeper = contacts.addCard(['a'], person('Twin', emails('twin@x.org')))
  // The copy has the same uid as the kept contact but is in another book, so a book with both
  // would contain the uid twice.
  const copy = contacts.addCard([club.id], person('Twin', emails('twin@work.org')))
  const team = contacts.addCard(['a'], group('Twins', ['Twin']))
  const ids = [keeper.id, copy.id]
  const view = await finishMerge(await prepareMerge({ ids, keeperId: keeper.id }))
  // The result belongs in `a` and `club`, but `club` still contains the copy. The first update
  // therefore sets just `a`, then the copy is removed, and the last update sets both books. The
  // group needs no step because the uid `Twin` continues to exist.
  expect(view).toMatchObject({
    phase: 'complete',
    steps: [{ kind: 'update' }, { kind: 'destroy' }, { kind: 'update' }],
  })
  expect([...keeper.addressBookIds].sort()).toEqual(['a', club.id])
  expect([Object.keys(content(keeper.id)!.emails as object).length, content(copy.id)]).toEqual([2, undefined])
  expect(content(team.id)!.members).toEqual({ Twin: true })
})

test('a change that could not be stored is not shown', async () => {
  const otherDirectory = mkdtempSync(join(tmpdir(), 'tavro-merges-'))
  // One instance is used throughout, unlike `merges()`, because the test is about what it shows
  // after a failed write. A new instance would read the files again.
  const stored = new ContactMerges(
    connection,
    accountId,
    new MergeJournal(otherDirectory, Buffer.alloc(32, 1), Date.now),
  )
  const selection = duplicates()
  const { reviewHash } = await stored.review(selection)
  const { id, revision } = await stored.prepare(selection, reviewHash)
  // The directory contains a single journal file at this point. A directory in the place of its
  // temporary file makes the next write fail.
  const temporaryFile = join(otherDirectory, `${readdirSync(otherDirectory)[0]}.tmp`)
  mkdirSync(temporaryFile)
  expect(() => stored.abandon(id, revision)).toThrow('could not be read or saved')
  // The phase and the revision are still the stored ones, so the failed change did not get ahead
  // of the disk.
  expect(stored.history()).toMatchObject([{ id, revision, phase: 'reviewed' }])
  rmdirSync(temporaryFile)
  // The earlier revision is still accepted once the journal can be written again.
  expect(stored.abandon(id, revision).phase).toBe('abandoned')
})

test('a merge is rejected at the start if the user may not delete contacts from a shared address book', async () => {
  const { ids, keeperId } = duplicates()
  const rights = { mayRead: true, mayWrite: true, mayDelete: false, mayShare: false }
  const { shareWith } = contacts.books.get('a')!
  shareWith.set(mail.account(ben.login).id, rights)
  const journal = new MergeJournal(directory, Buffer.alloc(32, 1), Date.now)
  const guest = new ContactMerges(await connectionFor(mail, ben), accountId, journal)
  const refusal = { code: 'MERGE_PERMISSION', message: expect.stringContaining('You may not delete contacts') }
  // The review already refuses, before a merge is stored or a contact is changed. Otherwise the
  // updates could succeed and the removal fail at the end.
  await expect(guest.review({ ids, keeperId })).rejects.toMatchObject(refusal)
  // Nothing but `mayDelete` changes, which shows that this right alone caused the refusal.
  shareWith.set(mail.account(ben.login).id, { ...rights, mayDelete: true })
  await expect(guest.review({ ids, keeperId })).resolves.toMatchObject({ keeperId })
})

async function importVcard(uid: string, ...lines: string[]): Promise<string> {
  const files = new ContactImport(connection, accountId)
  // Every imported card has the same name parts, so tests can merge them without choosing a name.
  // The empty last element ends the text with a line break.
  const card = ['BEGIN:VCARD', 'VERSION:3.0', `UID:${uid}`, 'N:Berg;Una;;;', ...lines, 'END:VCARD', ''].join('\r\n')
  const { items } = await files.preview([{ content: card }], 'a')
  const { id } = await files.import({ ...items[0], bookId: 'a', mode: 'create', existing: undefined })
  return id
}

test('vCard groups stay together, and separate from groups of the other contact with the same name', async () => {
  const dated = (day: string, label: string, group: string) => [
    `${group}.X-ABDATE:${day}`,
    `${group}.X-ABLabel:${label}`,
  ]
  // Two groups with the same number and label, which should appear once in the result.
  const twice = ['item2.TEL:1', 'item2.X-ABLabel:Boat', 'item3.TEL:1', 'item3.X-ABLabel:Boat']
  // Here an address and a title share one label. In the result each of them has a group of its own
  // with that label.
  const shared = ['item4.EMAIL:a@x.org', 'item4.TITLE:Cook', 'item4.X-ABLabel:Club']
  const related = ['item5.RELATED;VALUE=text:Bo', 'item5.X-ABLabel:Brother']
  const keeperId = await importVcard(
    'joined',
    ...twice,
    ...dated('2001-01-01', 'Moved', 'item1'),
    ...shared,
    ...related,
  )
  // `item1` and `item2` also occur in the first card, with other content. Joining lines by group
  // name alone would attach labels to the wrong entries.
  const other = await importVcard(
    'joined 2',
    ...dated('2002-02-02', 'Moved', 'item2'),
    'item1.TEL:2',
    'item1.X-ABLabel:Shed',
  )
  const view = await prepareMerge({ ids: [keeperId, other], keeperId })
  expect((await finishMerge(view)).phase).toBe('complete')

  const text = contactVCard(content(keeperId)!).toLowerCase()
  // Matches lines such as `item1.TEL;TYPE=x:1` and collects them by the part before the dot. Lines
  // without a group are ignored.
  const groups = Map.groupBy(text.matchAll(/^([\w-]+)\.([\w-]+)[^:]*:(.*)\r$/gm), ([, group]) => group)
  // The names of the groups are left out and the lines sorted, since what matters is which lines
  // belong together.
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

test('contacts from other programs are merged without losing anything', async () => {
  // Both cards use `item1` for a phone with a label, and each has an X- property that the other
  // lacks. The keys differ too, so all of these have to be kept.
  const keeperId = await importVcard('una', 'item1.TEL:1', 'item1.X-ABLabel:Boat', 'X-SHOE:39', 'KEY:https://x.org/1')
  const other = await importVcard(
    'una 2',
    'FN:Berg Una',
    'item1.TEL:2',
    'item1.X-ABLabel:Shed',
    'X-HAT:57',
    'KEY:https://x.org/2',
  )
  const review = await merges().review({ ids: [keeperId, other], keeperId })
  // One card has an FN and the other just the name parts, which must not lead to a question for
  // the user.
  expect(review.conflicts).toEqual([])
  expect((await finishMerge(await prepareMerge({ ids: [keeperId, other], keeperId }))).phase).toBe('complete')
  const { phones, vCard, cryptoKeys } = content(keeperId)!
  expect(Object.keys(cryptoKeys as object)).toHaveLength(2)
  expect(Object.values(phones as object)).toMatchObject([{ label: 'Boat' }, { label: 'Shed' }])
  expect((vCard as { properties: unknown[][] }).properties.map(([name]) => name)).toEqual(
    expect.arrayContaining(['x-shoe', 'x-hat']),
  )
})

test('a merge is completed if the discarded name had a translation', async () => {
  const { ids, keeperId, other } = duplicates({ name: { full: 'Anna' } })
  const addresses = { [crypto.randomUUID()]: { full: 'Lake 5' } }
  // The Japanese translation belongs to the name of the kept contact, while the choice below takes
  // the name of the other one. The plan has to work without the name that was translated.
  Object.assign(content(keeperId)!, { addresses, localizations: { ja: { 'name/full': 'アン' } } })
  expect((await finishMerge(await prepareMerge({ ids, keeperId, choices: { name: other.id } }))).phase).toBe('complete')
})

test('a merge continues while other contacts change', async () => {
  const { ids, keeperId, keeperUid, team } = duplicates()
  let calls = 0
  // Every fourth call adds an unrelated person, so the address book changes while the merge is
  // running. This must not be mistaken for a change to the cards involved.
  mail.faults.meanwhile = () => {
    if (++calls % 4 === 0) contacts.addCard(['a'], person(`Other ${calls}`))
  }
  expect((await finishMerge(await prepareMerge({ ids, keeperId }))).phase).toBe('complete')
  expect(content(team.id)!.members).toEqual({ [keeperUid]: true })
})

test('a merge stops if another program adds a reference to a contact that will be removed', async () => {
  const { ids, keeperId, other } = duplicates()
  const { reviewHash } = await merges().review({ ids, keeperId })
  // The new group refers to the contact that will be removed, and the reviewed references are part
  // of the hash. The earlier hash therefore no longer fits.
  contacts.addCard(['a'], group('Late', [other.content.uid as string]))
  await expect(merges().prepare({ ids, keeperId }, reviewHash)).rejects.toMatchObject({ code: 'MERGE_CHANGED' })
  const view = await prepareMerge({ ids, keeperId })
  // This time the merge is already stored. Continuing would leave the new group with a member that
  // no longer exists, so the step is refused before the first write.
  contacts.addCard(['a'], group('Later', [other.content.uid as string]))
  await expect(merges().step(view.id, view.revision)).rejects.toMatchObject({ code: 'MERGE_CHANGED' })
})

describe('the plan', () => {
  const card = (id: string, more: JsonObject) => ({ id, uid: `u${id}`, ...more })
  // Card 1 is always the one that is kept, so the order of the arguments decides whose values take
  // precedence.
  const desired = (a: JsonObject, b: JsonObject, choices = {}) =>
    contactMergePlan([card('1', a), card('2', b)], '1', choices)

  test('keeps all distinct entries, and the references to them', () => {
    // Both cards use the ids `o` and `e` for different entries. The entries of the second card get
    // new ids, and its title and translation must follow from `o` to `merge_1_1`. The address in
    // `f` already exists in the first card.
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
      emails: { e: { address: 'a' }, e_1_1: { address: 'b' } },
      titles: { t: { organizationId: 'merge_1_1' } },
      localizations: { de: { 'organizations/merge_1_1/name': 'See' } },
    })
    expect(plan).toMatchObject({ complete: true, sourceIds: ['2'] })
  })

  test('still writes to the address of the contact that is kept, also if that of a phone has an earlier id', () => {
    // `k1` sorts before both `k2` and `zmyc7uv72`. If it were taken over unchanged, the address of
    // the other contact could come first in the summary.
    const [own, other] = [{ address: 'ann@home.example' }, { address: 'ann@work.example' }]
    for (const id of ['k2', 'zmyc7uv72']) {
      const { emails } = desired({ emails: { [id]: own } }, { emails: { k1: other } }).desired
      expect(contactSummary({ emails }).emails).toMatchObject([own, other])
    }
  })

  test('takes the preferred address from the contact that is kept, not from one of Thunderbird', () => {
    const [home, work] = [{ address: 'ann@home.example' }, { address: 'ann@work.example' }]
    const preferred = { ...work, pref: 1 }
    // The other contact's address is added without its `pref`, which would otherwise put it ahead
    // of the address of the kept contact.
    expect(desired({ emails: { a: home } }, { emails: { a: preferred } }).desired.emails).toEqual({
      a: home,
      a_1_1: work,
    })
    expect(desired({ emails: { a: work } }, { emails: { a: preferred } }).desired.emails).toEqual({ a: work })
    // A preference of the kept contact itself stays.
    expect(desired({ emails: { a: preferred } }, { emails: { a: work } }).desired.emails).toEqual({ a: preferred })
  })

  test('keeps phone numbers, email addresses and dates once if only their stored form differs', () => {
    const day = { kind: 'birth', date: { month: 4, day: 1 } }
    // The label `Mobile` means the same as the feature `mobile`, and `Work` the same as the
    // context. The year 1604 counts as no year.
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
    // Each entry of the second card is mapped to the kept one with the same meaning, so references
    // to it can still be resolved.
    expect(Object.values(desired(one, other).renames[1]!)).toEqual([{ e: 'e' }, { p: 'p' }, { b: 'b' }])
  })

  const iphone = (type: string) => ({ contexts: { [type]: true, pref: true }, features: { voice: true } })
  // Punctuation, the `tel:` prefix, an invisible character and the case of an address make no
  // difference. Contexts such as `internet` or `pref` and an empty unit don't count as detail, but
  // a label, a real context or a real year does.
  test.each([
    ['phones', { number: '(905) 555-12/34' }, { number: 'tel:905.555\u202c1234', ...iphone('private') }],
    ['emails', { address: 'Ann@x.org', contexts: { internet: true } }, { address: 'ann@X.org', label: 'Club' }],
    ['organizations', { name: 'Pond', units: [{ name: '' }] }, { name: 'Pond', label: 'Old job' }],
    [
      'addresses',
      { components: [{ kind: 'name', value: 'Pier' }], contexts: { pref: true } },
      { components: [{ kind: 'name', value: 'Pier' }], isOrdered: true, contexts: { work: true } },
    ],
    [
      'anniversaries',
      { kind: 'birth', date: { year: 1604, month: 4, day: 1 } },
      { kind: 'birth', date: { year: 1984, month: 4, day: 1 } },
    ],
  ])('keeps the more detailed one of two %s that mean the same', (collection, less, more) => {
    // The detailed entry wins from either side, but the id stays that of the kept contact, `k1`.
    for (const [a, b] of [
      [less, more],
      [more, less],
    ])
      expect(desired({ [collection]: { k1: a } }, { [collection]: { k2: b } }).desired[collection]).toEqual({
        k1: more,
      })
  })

  test('keeps equal phone numbers and dates with different labels and years', () => {
    // `k2` has the same number without a label, so it adds nothing to `k0` and `k1` and is
    // dropped. Duplicates within one card are thus removed too.
    const numbers = ['home', 'work', ''].map((label, index) => [`k${index}`, { number: '1', ...(label && { label }) }])
    const dates = [1984, 1985].map((year) => [year, { kind: 'birth', date: { year, month: 4, day: 1 } }])
    const { phones, anniversaries } = desired(
      { phones: Object.fromEntries(numbers) },
      { anniversaries: Object.fromEntries(dates) },
    ).desired
    expect([phones, anniversaries].map((entries) => Object.keys(entries as object))).toEqual([
      ['k0', 'k1'],
      ['1984', '1985'],
    ])
  })

  test('has no conflict about the import that created a contact', () => {
    const shoe = ['x-shoe', {}, 'text', '39']
    // The marker with the id of the import is the last row. The result keeps the first contact's
    // marker and gets the shoe size of the second one.
    const imported = (id: string, ...rows: unknown[]) => ({
      vCard: { properties: [...rows, [IMPORT_MARKER, {}, 'text', id]] },
    })
    const plan = desired(imported('first'), imported('second', shoe))
    expect(plan).toMatchObject({ conflicts: [], desired: imported('first', shoe) })
  })

  test.each([
    [{ full: 'Ann Fox' }, { full: 'Ann Fox', isOrdered: true, components: [{ kind: 'given', value: 'Ann' }] }],
    [{ full: '' }, { full: 'Ann Fox' }],
    [{ full: 'Ann Fox' }, { full: 'Ann Fox' }],
    [
      {
        full: 'Nora Quist',
        components: [
          { kind: 'surname', value: 'Quist' },
          { kind: 'given', value: 'Nora' },
        ],
      },
      {
        full: 'Nora Quist',
        components: [
          { kind: 'given', value: 'Nora', phonetic: 'Noora' },
          { kind: 'surname', value: 'Quist' },
        ],
      },
    ],
  ])('chooses the more detailed one of the names %j and %j', (less, more) => {
    // Which contact is kept must not matter here: the name with more detail is taken without a
    // question.
    for (const [a, b] of [
      [less, more],
      [more, less],
    ])
      expect(desired({ name: a }, { name: b })).toMatchObject({ conflicts: [], desired: { name: more } })
  })

  test('keeps the first of two names that differ in the order of their parts, and asks before a reading is lost', () => {
    const name = (...parts: [kind: string, value: string, phonetic?: string][]) => ({
      full: 'Nora Quist',
      components: parts.map(([kind, value, phonetic]) => ({ kind, value, ...(phonetic && { phonetic }) })),
    })
    // Neither order has more detail than the other, so the name of the kept contact is used.
    const [onPhone, typed] = [
      name(['surname', 'Quist'], ['given', 'Nora']),
      name(['given', 'Nora'], ['surname', 'Quist']),
    ]
    expect(desired({ name: typed }, { name: onPhone })).toMatchObject({ conflicts: [], desired: { name: typed } })
    const sorted = { ...onPhone, sortAs: { surname: 'Kvist' } }
    const read = name(['given', 'Nora', 'Noora'], ['surname', 'Quist'])
    // One name has a sorting form and the other a phonetic reading. Either choice would lose
    // something, so the user has to decide.
    expect(desired({ name: sorted }, { name: read }).conflicts).toMatchObject([{ key: 'name' }])
  })

  test.each([
    [3, 'u1'],
    [MERGE_RULES_VERSION, 'urn:uuid:u1'],
  ])('by version %d of the rules adds %s to a group, so that stored merges stay readable', (rules, uid) => {
    // The group refers to the removed contact with the prefix, whereas the kept uid is stored
    // without it. Version 3 inserts the stored uid `u1`; the current rules follow the notation of
    // the group. Stored merges are planned again when they are read, so the old result has to stay
    // reproducible.
    const cards = [card('1', {}), { ...card('2', {}), uid: 'urn:uuid:u2' }]
    const references = [card('3', { kind: 'group', members: { 'urn:uuid:u2': true } })]
    const plan = mergeRecoveryPlan({ cards, keeperId: '1', choices: {}, references, rules })
    expect(plan.references[0]?.patch).toEqual({ members: { [uid]: true } })
  })

  test('leaves conflicts to the user', () => {
    const translated = { name: { full: 'Anna' }, localizations: { de: { 'name/full': 'Änne' } }, prodId: 'b' }
    const open = desired({ name: { full: 'Ann' }, prodId: 'a' }, translated)
    // The translation is not a conflict of its own, as it would make no sense with the other name.
    expect(open.conflicts).toMatchObject([
      { key: 'name', label: 'Name and its translations', selected: null },
      { key: 'prodId', label: 'prodId', options: [{ value: 'a' }, { value: 'b' }] },
    ])
    // Until a choice is made, the plan contains the values of the kept contact but is marked as
    // incomplete.
    expect(open).toMatchObject({ complete: false, desired: { name: { full: 'Ann' }, prodId: 'a' } })
    // Choices map the key of a conflict to the id of the card whose value is taken. The German
    // translation comes along with the name.
    const decided = desired({ name: { full: 'Ann' }, prodId: 'a' }, translated, { name: '2', prodId: '2' })
    expect(decided).toMatchObject({ complete: true, desired: translated })
    // Equal values are no conflict, so a choice for them must come from an outdated review and is
    // rejected.
    expect(() => desired({ prodId: 'a' }, { prodId: 'a' }, { prodId: '2' })).toThrow('no longer matches a conflict')
    // Groups are refused even if both cards have the same kind.
    expect(() => desired({ kind: 'group' }, { kind: 'group' })).toThrow('Merge contacts of the same type.')
  })
})
