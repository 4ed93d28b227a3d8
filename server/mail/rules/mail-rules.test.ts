/*
 * Runs `MailRules` against a mail server started for these tests, and checks both what it returns
 * and what the server then holds, delivers or was asked. Each test gets a fresh login, and `rules`
 * builds a new service on every call, so a repeated request can only be recognised by what is kept
 * per sign-in. `action` reads the current revision and makes a new operation id, so a test that
 * repeats a change has to keep the action object instead of calling `save` twice.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { MailRule, RuleModel, RuleSetResult } from '../../../shared/mail/mail-rules.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { MailRules } from './mail-rules.ts'

/**
 * Each test case uses up one login, and every row of a `test.each` is a case of its own, so `pop`
 * would return nothing after 40 cases.
 */
const accounts = Array.from({ length: 40 }, (_, number) => ({
  login: `anna${number}@tavro.test`,
  password: 'tavro',
  displayName: 'Anna',
  mailboxes: [{ path: 'Pond' }],
}))
const mail = await startMailServer({ accounts, rateLimits: false })
afterAll(() => mail.close())

let anna: (typeof accounts)[number]
let accountId: string
let rules: () => MailRules
/** Each test has its own user. */
beforeEach(async () => {
  mail.faults.clear()
  anna = accounts.pop()!
  accountId = mail.account(anna.login).id
  const connection = await connectionFor(mail, anna)
  rules = () => new MailRules(connection, accountId)
})

/**
 * The id is that of the first rule set in the list, or undefined in an empty account. Fields in
 * `more` come last, so they override the defaults, even the revision and the operation id.
 */
async function action(kind: string, more: JsonObject = {}) {
  const { revision, items } = await rules().sets.inspect()
  return { operationId: randomUUID(), revision, kind, id: items[0]?.id, ...more }
}
const save = async (kind: string, more?: JsonObject) => rules().save(await action(kind, more))
/**
 * The server and its log are shared by all tests, so calls have to be counted per login.
 */
const countCalls = (method: string) => mail.seen.filter(({ login, at }) => login === anna.login && at === method).length

function pondModel(): RuleModel {
  const mailboxId = mail.account(anna.login).mailboxAt('Pond').id
  return {
    version: 1,
    rules: [
      {
        name: 'Pond',
        enabled: true,
        match: 'any',
        conditions: [{ field: 'subject', operator: 'contains', not: false, value: 'frogs' }],
        actions: [{ type: 'move', mailboxId }, { type: 'star' }],
        stop: true,
      },
    ],
  }
}
const source = 'From: b@example.org\r\nTo: a@tavro.test\r\nSubject: Four frogs\r\n\r\nHello\r\n'

test('an active rule set is applied to the next message', async () => {
  const created = await save('create', { name: 'Mine', model: pondModel() })
  expect(created.items).toMatchObject([{ name: 'Mine', isActive: false }])
  const { id } = created.items[0]!
  expect(await rules().sets.read(id)).toMatchObject({ model: pondModel(), reserved: false })
  // No `confirm` is needed, since no other active rule set would be replaced.
  expect((await save('activate')).items[0]!.isActive).toBe(true)

  const inbox = mail.account(anna.login).mailboxes.all()[0]!.id
  const pond = mail.account(anna.login).mailboxAt('Pond').id
  const filed = mail.deliver(anna.login, source)
  expect([[...filed.mailboxIds], [...filed.keywords]]).toEqual([[pond], ['$flagged']])

  await expect(save('deactivate')).rejects.toMatchObject({ code: 'RULE_CONFIRMATION' })
  await save('deactivate', { confirm: true })
  expect([...mail.deliver(anna.login, source).mailboxIds]).toEqual([inbox])
  await expect(save('delete')).rejects.toMatchObject({ code: 'RULE_CONFIRMATION' })
  expect((await save('delete', { confirm: true })).items).toEqual([])
})

// The rows show that `discard` doesn't undo an earlier or later `keep`, nor an earlier move, and
// that a message whose target folder is gone ends up in the inbox even if a `discard` follows.
test.each([
  ['keep', 'discard', 'Inbox'],
  ['keep', 'move to Pond', 'Inbox Pond'],
  ['keep', 'star', 'Inbox $flagged'],
  ['discard', 'keep', 'Inbox'],
  ['move to Pond', 'discard', 'Pond'],
  ['move to Gone', 'discard', 'Inbox'],
  ['copy to Gone', 'discard', 'Inbox'],
  ['copy to Pond', 'star', 'Pond Inbox $flagged'],
])('after the actions "%s" and "%s", a message has: %s', async (first, second, expected) => {
  const account = mail.account(anna.login)
  const deletedFolder = account.mailboxAt('Gone')
  // Each phrase becomes a rule of its own: `move to Pond` splits into the type `move` and the
  // folder `Pond`, while `keep` gets no `mailboxId`. Both rules match the delivered subject, and
  // `stop: false` lets the second one run after the first.
  const rules = [first, second].map((words) => {
    const [type, folder] = words.split(' to ')
    const action = { type, ...(folder && { mailboxId: account.mailboxAt(folder).id }) }
    return { ...pondModel().rules[0]!, actions: [action], stop: false }
  })
  await save('create', { name: 'Mine', model: { version: 1, rules } })
  await save('activate')
  // The folder is removed only now, because activating a rule set whose folder is missing fails
  // with `RULE_DESTINATION`.
  account.mailboxes.remove(deletedFolder.id)
  const { mailboxIds, keywords } = mail.deliver(anna.login, source)
  const names = [...mailboxIds].map((id) => account.mailboxes.get(id)!.name)
  expect([...names, ...keywords].join(' ')).toBe(expected)
})

describe('a repeated change', () => {
  test('is made once, even if two requests arrive at the same time', async () => {
    const create = await action('create', { name: 'Mine', source: 'keep;' })
    const [first, second] = await Promise.all([rules().save(create), rules().save(create)])
    expect(second).toEqual(first)
    const before = mail.seen.length
    expect(await rules().save(create)).toEqual({ ...first, unchanged: true })
    // The finished result comes from the journal, so the third request causes no call to the mail
    // server at all.
    expect(mail.seen).toHaveLength(before)
    await expect(rules().save({ ...create, name: 'Other' })).rejects.toMatchObject({
      code: 'RULE_OPERATION_CHANGED',
    })
  })

  // With `apply-then-drop`, the server makes the change but its answer is lost, so the retry finds
  // the rule set and needs no second write. With `drop`, nothing was changed, so the retry finds
  // the old revision and writes again, which makes two calls.
  test.each([
    ['apply-then-drop', 1, true],
    ['drop', 2, undefined],
  ] as const)('first reads whether it was already made: %s', async (effect, writes, unchanged) => {
    // The byte order mark and the multi-byte `€` have to survive the upload and the download,
    // because a write only counts as applied if the hash of the text read back equals that of the
    // text sent.
    const create = await action('create', { name: 'Mine', source: '\ufeffkeep; # 5 €' })
    mail.faults.add({ at: 'SieveScript/set', effect })
    await expect(rules().save(create)).rejects.toMatchObject({ code: 'RULE_SAVE_UNCERTAIN' })
    const { items, ...result }: RuleSetResult = await rules().save(create)
    expect([items.length, result.unchanged]).toEqual([1, unchanged])
    expect(countCalls('SieveScript/set')).toBe(writes)
  })

  test('fails if somebody else has made a change meanwhile', async () => {
    const create = await action('create', { name: 'Mine', source: 'keep;' })
    mail.faults.add({ at: 'SieveScript/set', effect: 'drop' })
    await expect(rules().save(create)).rejects.toMatchObject({ code: 'RULE_SAVE_UNCERTAIN' })
    // `save` fetches the current revision under a new operation id, so this stands for a change
    // from elsewhere between the two attempts.
    await save('create', { name: 'Theirs', source: 'discard;' })
    for (const _ of [1, 2]) await expect(rules().save(create)).rejects.toMatchObject({ code: 'RULES_CHANGED' })
    expect((await rules().sets.inspect()).items).toMatchObject([{ name: 'Theirs' }])
  })

  test('fails again if it was rejected, but not after a temporary fault', async () => {
    const broken = await action('create', { name: 'Mine', source: 'if if if' })
    // The first attempt fails at the query and the second at the upload. Neither gets as far as a
    // plan, so their own errors come through instead of `RULE_SAVE_UNCERTAIN`.
    mail.faults.add({ at: 'SieveScript/query', effect: 'status', status: 429 }, { at: 'upload', effect: 'drop' })
    await expect(rules().save(broken)).rejects.toMatchObject({ code: 'RATE_LIMITED' })
    await expect(rules().save(broken)).rejects.toMatchObject({ code: 'CONNECTION_FAILED' })
    for (const _ of [1, 2]) await expect(rules().save(broken)).rejects.toMatchObject({ code: 'RULE_VALIDATION' })
    // Only the third attempt reaches validation. Its rejection is final, so the fourth gets the
    // same error from the journal.
    expect(countCalls('SieveScript/validate')).toBe(1)
  })

  test('is remembered for half an hour, up to a limit of 30', async () => {
    // Only `Date` is replaced, so that real timers keep working for the requests to the server.
    vi.useFakeTimers({ toFake: ['Date'] })
    try {
      const first = await action('create', { name: '', source: 'keep;' })
      // Together with `first`, these make 30 operations. Their empty name is rejected before
      // anything is written, so the revision they share stays current, yet each one takes up a
      // place in the journal.
      const others = Array.from({ length: 29 }, () => ({ ...first, operationId: randomUUID() }))
      for (const each of [first, ...others])
        await expect(rules().save(each)).rejects.toMatchObject({ code: 'INVALID_RULE_NAME' })
      const more = { ...first, name: 'Mine', operationId: randomUUID() }
      await expect(rules().save(more)).rejects.toMatchObject({ status: 429 })
      vi.advanceTimersByTime(30 * 60_000)
      expect(await rules().save(more)).toHaveProperty('items.length', 1)
    } finally {
      // Restored even if an expectation fails, since later tests would otherwise run with the fake
      // date.
      vi.useRealTimers()
    }
  })
})

test.each([
  ['create', { name: 'Vacation', source: 'keep;' }, 'INVALID_RULE_NAME'],
  ['create', { name: 'Cafe\u0301', source: 'keep;' }, 'INVALID_RULE_NAME'],
  ['create', { name: 'Mine', source: 'keep;' }, 'RULE_EXISTS'],
  ['create', { name: 'New', source: ' ' }, 'INVALID_RULE_SOURCE'],
  ['create', { name: 'New', source: `#${'€'.repeat(40_000)}` }, 'INVALID_RULE_SOURCE'],
  ['create', { name: 'New', model: { version: 1 } }, 'INVALID_RULE_MODEL'],
  ['create', { name: 'New', source: 'require "nonsense"; keep;' }, 'RULE_EXTENSION_UNAVAILABLE'],
  ['update', { name: 'Mine', source: 'discard;' }, 'RULE_CONFIRMATION'],
  ['update', { name: 'Mine', source: 'discard;', id: 'zz' }, 'RULE_GONE'],
  ['activate', { revision: '0'.repeat(64) }, 'RULES_CHANGED'],
  ['activate', { operationId: 'mine' }, 'INVALID_RULE_ACTION'],
  ['empty', {}, 'INVALID_RULE_ACTION'],
])('%s %j fails with %s', async (kind, change, code) => {
  // Every row starts with `Mine` as the active rule set and its id as the default. That makes a
  // second `Mine` a duplicate, and an update without `confirm` incomplete.
  await save('create', { name: 'Mine', source: 'keep;' })
  await save('activate')
  await expect(save(kind, change)).rejects.toMatchObject({ code })
})

test('a connection that may not send to everyone can only use rules of the visual editor', async () => {
  await save('create', { name: 'By hand', source: 'redirect "x@example.org";' })
  await save('create', { name: 'Mine', model: pondModel() })
  const connection = await connectionFor(mail, anna, { sendRecipientAllowlist: ['b@example.org'] })
  const restricted = new MailRules(connection, accountId)
  const { advanced, items } = await restricted.sets.inspect()
  // `action` reads the revision through the unrestricted connection; only the save itself goes
  // through the restricted one.
  const activate = async (name: string) =>
    restricted.save(await action('activate', { id: items.find((item) => item.name === name)!.id }))
  expect(advanced).toBe(false)
  await expect(activate('By hand')).rejects.toMatchObject({ code: 'ADVANCED_RULES_DISABLED' })
  expect((await activate('Mine')).items).toContainEqual(expect.objectContaining({ name: 'Mine', isActive: true }))

  // A stored rule set can't be activated if its folder no longer exists.
  const { mailboxes } = mail.account(anna.login)
  // `Mine` is already active, but activating it again still checks its stored script, which now
  // names a missing folder.
  mailboxes.remove(mail.account(anna.login).mailboxAt('Pond').id)
  await expect(activate('Mine')).rejects.toMatchObject({ code: 'RULE_DESTINATION' })
})

test('other rules can still be changed if the folder of an existing one was deleted', async () => {
  const { mailboxes } = mail.account(anna.login)
  const model = pondModel()
  const [pond] = model.rules
  await save('create', { name: 'Mine', model })
  mailboxes.remove(mail.account(anna.login).mailboxAt('Pond').id)
  const update = (...rules: MailRule[]) => save('update', { name: 'Mine', model: { ...model, rules } })
  // The first rule still points to the deleted folder, but it is the same as in the stored model,
  // so it is accepted. Renaming it to `Lake` makes it a changed rule, whose folder has to exist.
  await update(pond!, { ...pond!, name: 'Star', actions: [{ type: 'star' }] })
  await expect(update({ ...pond!, name: 'Lake' })).rejects.toMatchObject({ code: 'RULE_DESTINATION' })
})
