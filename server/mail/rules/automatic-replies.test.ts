/*
 * Runs automatic replies and filtering rules against a mail server started by the test itself, and
 * checks the returned settings as well as the mail that is sent. Before each test, an unused
 * account is taken from a pool and kept in `anna`, `accountId` and `connection`, which the helpers
 * read when they are called. Rules and replies of one test therefore don't affect the next, while
 * the server with its faults and its lists of sent mail and seen requests is shared.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import PostalMime from 'postal-mime'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { AutomaticReply } from '../../../shared/mail/automatic-replies.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import { findRuleWarning } from './find-rule-warning.ts'
import { MailRules } from './mail-rules.ts'
import { PausedRules } from './paused-rules.ts'
import { compileRules } from './rule-model.ts'

/**
 * Each test uses up one account, and so does each row of a parameterized test. There must be at
 * least as many accounts as tests, or `pop` returns undefined.
 */
const accounts = Array.from({ length: 30 }, (_, number) => ({
  login: `anna${number}@tavro.test`,
  password: 'tavro',
  displayName: 'Anna',
}))
const mail = await startMailServer({ accounts, rateLimits: false })
afterAll(() => mail.close())

let anna: (typeof accounts)[number]
let accountId: string
let connection: Awaited<ReturnType<typeof connectionFor>>
beforeEach(async () => {
  // The server is shared, so a fault left over from one test could otherwise hit the next one.
  mail.faults.clear()
  anna = accounts.pop()!
  accountId = mail.account(anna.login).id
  connection = await connectionFor(mail, anna)
})

/**
 * A valid reply, of which the tests change single properties. It began in the past and has no end,
 * so it takes effect as soon as it is saved.
 */
const away: AutomaticReply = {
  isEnabled: true,
  fromDate: '2021-03-01T09:00:00Z',
  toDate: null,
  subject: 'Away',
  textBody: 'Back soon',
  htmlBody: null,
}
/**
 * Creates a new object for each call, so that a test can replace `connection` and have the next
 * call use it.
 */
const replies = () => new AutomaticReplies(connection, accountId)
/**
 * Reads the current revision first, so the change is never outdated. `value` replaces properties
 * of the reply, `more` those of the action around it, such as `bodyMode`.
 */
async function save(value: JsonObject, more: JsonObject = {}) {
  const { revision } = await replies().inspect()
  return replies().save({ revision, bodyMode: 'plain', value: { ...away, ...value }, ...more })
}
/** Creates and activates a rule set, and returns its name. */
async function useRules(source = 'keep;'): Promise<string> {
  // Creating and activating are two changes. The second needs the revision that the first one
  // returned, since the one read at the start is outdated by then.
  const rules = new MailRules(connection, accountId)
  const { revision } = await rules.sets.inspect()
  const create = { operationId: randomUUID(), revision, kind: 'create', name: 'Mine', source }
  const { items, revision: next } = await rules.save(create)
  const activate = { operationId: randomUUID(), revision: next, kind: 'activate', id: items[0]!.id, confirm: true }
  await rules.save(activate)
  return 'Mine'
}

test('replies to messages, and pauses the active rules after a confirmation', async () => {
  const name = await useRules()
  // Saving a reply that is turned off leaves the active rules alone, so it needs no confirmation.
  expect(await save({ isEnabled: false })).toMatchObject({ active: { name } })
  await expect(save({})).rejects.toMatchObject({ code: 'FILTER_PAUSE_REQUIRED' })
  const enabled = await save({}, { pauseFiltersConfirmed: true })
  expect(enabled).toMatchObject({ value: away, active: { name: 'vacation' }, canEnable: true })
  mail.deliver(anna.login, `From: b@example.org\r\nTo: ${anna.login}\r\nSubject: Hello\r\n\r\nHello\r\n`)
  expect(mail.sent().at(-1)).toMatchObject({ from: anna.login, to: ['b@example.org'] })
  // The paused rules don't come back by themselves: after the replies are turned off, no script is
  // active.
  expect(await save({ isEnabled: false })).toMatchObject({ active: null })
})

test('sends a subject with umlauts in a form that every mail program can read', async () => {
  const subject = 'Zurück am Montag'
  expect(await save({ subject })).toMatchObject({ value: { subject } })
  mail.deliver(anna.login, `From: b@example.org\r\nTo: ${anna.login}\r\n\r\nHello\r\n`)
  const { source } = mail.sent().at(-1)!
  // Only printable ASCII and line breaks are allowed. Reading the source as `latin1` turns each
  // byte into one character, so no other byte can go unnoticed.
  expect(source.toString('latin1')).not.toMatch(/[^ -~\r\n]/)
  expect((await PostalMime.parse(source)).subject).toBe(subject)
})

test('accepts a repeated change, but not an outdated one', async () => {
  const { revision } = await replies().inspect()
  const change = { revision, bodyMode: 'plain', pauseFiltersConfirmed: false, value: away }
  // The server applies the change, but its response is lost. The client can't know the result and
  // has to report it as uncertain.
  mail.faults.add({ at: 'VacationResponse/set', effect: 'apply-then-drop' })
  await expect(replies().save(change)).rejects.toMatchObject({ code: 'AUTOMATIC_REPLY_UNCERTAIN' })
  // The repeated change still has the old revision, but succeeds because the stored reply already
  // equals the requested one. With another text, the same revision is refused.
  expect(await replies().save(change)).toMatchObject({ unchanged: true, active: { name: 'vacation' } })
  await expect(replies().save({ ...change, value: { ...away, textBody: 'Never back' } })).rejects.toMatchObject({
    code: 'AUTOMATIC_REPLY_CHANGED',
  })
  // Activating other rules turns off the replies.
  await useRules()
  expect(await replies().inspect()).toMatchObject({ value: { isEnabled: false } })
})

test('keeps a formatted reply unchanged or replaces it with plain text', async () => {
  await save({ htmlBody: '<p>Back soon</p>' }, { bodyMode: 'plain' })
  // `save` has just dropped the formatted text because of the `plain` mode, so it is put directly
  // into the account on the server.
  mail.account(anna.login).vacation = { ...away, htmlBody: '<p>Back soon</p>' }
  const value = { htmlBody: '<p>Back soon</p>', subject: 'Gone' }
  // In `keep` mode the subject may change, but neither of the two bodies.
  expect(await save(value, { bodyMode: 'keep' })).toMatchObject({ value })
  await expect(save({ ...value, textBody: 'Other' }, { bodyMode: 'keep' })).rejects.toMatchObject({
    code: 'INVALID_AUTOMATIC_REPLY',
  })
  expect(await save({ ...value, textBody: 'Other' })).toMatchObject({ value: { textBody: 'Other', htmlBody: null } })
})

test('only turns off replies if the connection may not send to everyone', async () => {
  await save({})
  // Later calls of `save` use this connection. Automatic replies go to whoever writes, which
  // doesn't fit a list of permitted recipients.
  connection = await connectionFor(mail, anna, { sendRecipientAllowlist: ['b@example.org'] })
  await expect(save({ subject: 'Gone' })).rejects.toMatchObject({ code: 'AUTOMATIC_REPLY_SENDING_DISABLED' })
  expect(await save({ isEnabled: false })).toMatchObject({ canEnable: false, active: null })
})

// Each row changes one property of a valid reply. An end equal to the start is refused, 30
// February doesn't exist, and the other dates have fractions, an offset or a time before 1970. The
// long texts are one byte over the limits of 511 and 2047.
test.each([
  { toDate: away.fromDate },
  { fromDate: '2021-02-30T09:00:00Z' },
  { fromDate: '2021-03-01T09:00:00.000Z' },
  { fromDate: '2021-03-01T09:00:00+01:00' },
  { fromDate: '1969-12-31T23:59:59Z' },
  { subject: 'x'.repeat(512) },
  { subject: 'two\r\nlines' },
  { textBody: 'x'.repeat(2048) },
  { textBody: ' \n' },
  { textBody: undefined },
])('rejects %j', async (value) => {
  await expect(save(value)).rejects.toMatchObject({ status: 400, code: 'INVALID_AUTOMATIC_REPLY' })
  // The list has the requests of all tests, so it is filtered by login. An invalid reply must be
  // refused before anything is written.
  expect(mail.seen.filter(({ at, login }) => at === 'VacationResponse/set' && login === anna.login)).toEqual([])
})

describe('findRuleWarning', () => {
  const paused = new PausedRules(join(mkdtempSync(join(tmpdir(), 'tavro-')), 'paused'), randomBytes(32), Date.now)
  // `at` replaces the current time, so a test can look at the moments just before and after the
  // end of a holiday.
  const findWarning = (pausedRules?: PausedRules, at = Date.now()) =>
    findRuleWarning(connection, accountId, pausedRules, at)
  // Passes `paused` along, since otherwise saving wouldn't remember which rules were active.
  const setReply = async (value: JsonObject) => {
    const replies = new AutomaticReplies(connection, accountId, paused)
    const { revision } = await replies.inspect()
    await replies.save({ revision, bodyMode: 'plain', value: { ...away, ...value }, pauseFiltersConfirmed: true })
  }

  test('returns the paused rules if they are still off after a holiday', async () => {
    await useRules()
    const end = Date.parse('2031-03-10T08:00:00Z')
    await setReply({ toDate: '2031-03-10T08:00:00Z' })
    // Nothing is reported one millisecond before the end, and the paused rules are one millisecond
    // after it. Without `PausedRules` the warning still appears, but can't say which rules are
    // meant.
    expect([
      await findWarning(paused, end - 1),
      await findWarning(paused, end + 1),
      await findWarning(undefined, end + 1),
    ]).toEqual([
      null,
      { kind: 'paused', since: end, id: expect.any(String), name: 'Mine' },
      { kind: 'paused', since: end },
    ])
    await setReply({ isEnabled: false })
    // Once the replies are turned off, only the remembered rules show that something was paused.
    // Without them, nothing is found.
    expect([await findWarning(paused), await findWarning()]).toMatchObject([{ name: 'Mine' }, null])
  })

  test('returns active rules whose old format discards messages by mistake', async () => {
    // Together with the action below, this discards every message that isn't from the boss.
    const condition = { field: 'from', operator: 'is', not: true, value: 'boss@firm.test' }
    const rule = { name: 'Others', enabled: true, match: 'all', conditions: [condition], stop: false }
    const model = { version: 1, rules: [{ ...rule, actions: [{ type: 'discard' }] }] }
    const { source } = compileRules(model)
    const deliver = (from: string) => mail.deliver(anna.login, `From: ${from}\r\nSubject: Hello\r\n\r\nHello\r\n`)
    const discarded = 'keep no copy'
    await useRules(source.replace('not address', 'not header'))
    expect(() => deliver('The Boss <boss@firm.test>')).toThrow(discarded)
    const warning = await findWarning()
    expect(warning).toEqual({ kind: 'outdated', id: expect.any(String), name: 'Mine' })

    const rules = new MailRules(connection, accountId)
    const { revision } = await rules.sets.inspect()
    const update = {
      operationId: randomUUID(),
      revision,
      kind: 'update',
      id: warning?.id,
      name: 'Mine',
      model,
      confirm: true,
    }
    // Saving the model instead of a source compiles the rules again. Afterwards the message of the
    // boss arrives, others are still discarded, and the warning is gone.
    await rules.save(update)
    deliver('The Boss <boss@firm.test>')
    expect(() => deliver('Boss <other@firm.test>')).toThrow(discarded)
    expect(await findWarning()).toBeNull()
  })
})
