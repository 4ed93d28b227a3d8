/*
 * Browser tests for mail rules and automatic replies, which the mail server keeps as scripts. One
 * mail server and one app serve the whole run of tests, and each test signs in as a user of its
 * own, so that active scripts and sent replies don't affect other tests. The settings are changed
 * in the dialog that openDialog returns, and the result is checked by delivering mail or by
 * looking at the account on the server. Several tests also change scripts directly on the server
 * while the page is open, as another device would.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { messageSource, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const user = (name: string): SeedAccount => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
  mailboxes: [{ path: 'Pond' }],
})

let mail: MailServer
let tavro: Tavro

test.beforeAll(async () => {
  // A new test should get its own name in this list, because an account has one active script and
  // tests would replace each other's. The accounts have a folder Pond as a destination for rules.
  mail = await startMailServer({ accounts: ['anna', 'ben', 'cleo', 'dora'].map(user), rateLimits: false })
  // A new directory for every start, so that no sessions from an earlier run are found.
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
})
test.afterAll(async () => {
  // If the setup fails before the app has started, tavro is undefined, and the mail server must
  // still be closed.
  await tavro?.close()
  await mail?.close()
})

/**
 * The button is the one in the settings that leads to the dialog with this name. The returned
 * locator is looked up again at each use, so it stays valid when the dialog is drawn anew.
 */
async function openDialog(page: Page, username: string, button: string, name: string) {
  await page.goto(tavro.url)
  await signIn(page, username)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: 'Rules & replies' }).click()
  await settings.getByRole('button', { name: button }).click()
  return page.getByRole('dialog', { name })
}

/** Delivers a message with this subject, and returns the folders that it arrives in. */
function deliver(login: string, subject: string): string[] {
  // Scripts run during delivery, so the folders are known at once and the tests needn't wait. The
  // ids are translated to names because those are what the rules mention.
  const { mailboxIds } = mail.deliver(login, messageSource(1, subject))
  return mail
    .account(login)
    .mailboxes.all()
    .filter(({ id }) => mailboxIds.has(id))
    .map(({ name }) => name)
}

test('a rule moves the next message, and activating another rule set must be confirmed', async ({ page }) => {
  const anna = 'anna@tavro.test'
  const rules = await openDialog(page, anna, 'Edit rules', 'Mail rules')
  // Saves a rule set that moves messages with this word to Pond, and asks to activate it. It ends
  // at the confirmation, so the caller can first check that the rules have no effect yet, and must
  // then confirm.
  const create = async (name: string, word: string) => {
    await rules.getByRole('button', { name: 'New rule set' }).click()
    await rules.getByLabel('Rule-set name').fill(name)
    await rules.getByLabel('Condition 1 value').fill(word)
    await rules.getByLabel('Action 1', { exact: true }).selectOption('Move to folder')
    await rules.getByLabel('Action 1 destination').selectOption('Pond')
    // Another computer saves one at the same time.
    mail.account(anna).saveScript({ name: `${name} elsewhere`, source: Buffer.from('keep;') })
    await rules.getByRole('button', { name: 'Save rule set' }).click()
    await expect(rules.getByText('Rule set saved, inactive.')).toBeVisible()
    await rules.getByRole('button', { name: 'Activate rule set' }).click()
  }
  const confirm = rules.getByRole('button', { name: 'Confirm activate' })

  await create('Frogs', 'frogs')
  expect(deliver(anna, 'Four frogs')).toEqual(['Inbox'])
  await rules.getByLabel('I confirm this change').check()
  await confirm.click()
  await expect(rules.getByText('Rule set activated.')).toBeVisible()
  expect(deliver(anna, 'Four frogs')).toEqual(['Pond'])

  await create('Newts', 'newts')
  await expect(rules.getByText('This replaces the active rule set Frogs.')).toBeVisible()
  await expect(confirm).toBeDisabled()
  expect(deliver(anna, 'Two newts')).toEqual(['Inbox'])
  await rules.getByLabel('I confirm this change').check()
  await confirm.click()
  await expect(rules.getByText('Rule set activated.')).toBeVisible()
  // Only one rule set can be active. With Newts in place of Frogs, newts go to Pond and frogs stay
  // in the inbox again.
  expect([deliver(anna, 'Two newts'), deliver(anna, 'Four frogs')]).toEqual([['Pond'], ['Inbox']])

  await rules.getByLabel('Rule-set name').fill('Ducks')
  mail.account(anna).saveScript({ name: 'Elsewhere', source: Buffer.from('keep;') })
  await rules.getByLabel('Apply these changes immediately').check()
  await rules.getByRole('button', { name: 'Save rule set' }).click()
  // The full stop matters: "Rule set saved, inactive." doesn't contain this text, so the check
  // fails if saving has turned the rules off.
  await expect(rules.getByText('Rule set saved.')).toBeVisible()

  // What must be ticked to save active rules is in sight next to the button, however many rules there are.
  for (let count = 0; count < 3; count++) await rules.getByRole('button', { name: 'Add rule' }).click()
  await rules.getByLabel('Rule-set name').fill('Toads')
  await expect(rules.getByLabel('Apply these changes immediately')).toBeInViewport()
})

test('an invalid script whose response was lost can be corrected in the editor', async ({ page }) => {
  const rules = await openDialog(page, 'ben@tavro.test', 'Edit rules', 'Mail rules')
  await rules.getByRole('button', { name: 'New rule set' }).click()
  await rules.getByLabel('Rule-set name').fill('Own')
  await rules.getByLabel('Condition 1 value').fill('frogs')
  await rules.getByRole('button', { name: 'Open advanced editor' }).click()
  const script = rules.getByLabel('Sieve script')
  await script.fill('keep')

  const actions: string[] = []
  // Passes every request on to the mail server, but drops the first response. The server has then
  // handled the action while the page can't know the result. Later responses arrive, so the retry
  // can succeed in getting one.
  await page.route('**/api/rule-action?*', async (route) => {
    actions.push(route.request().postData()!)
    const response = await route.fetch()
    if (actions.length === 1) await route.abort()
    else await route.fulfill({ response })
  })
  await rules.getByRole('button', { name: 'Save rule set' }).click()
  await expect(script).toBeDisabled()
  await rules.getByRole('button', { name: 'Done' }).click()
  await expect(rules.getByText('Leaving this editor does not cancel a server change.')).toBeVisible()
  await rules.getByRole('button', { name: 'Keep editing' }).click()
  await rules.getByRole('button', { name: 'Retry exact action' }).click()

  await expect(script).toBeEnabled()
  await expect(script).toHaveValue('keep')
  // The retry must repeat the request without any difference, even though its script is invalid.
  // The missing semicolon is added only after the server's answer has unlocked the editor.
  expect(actions[1]).toBe(actions[0])
  await script.fill('keep;')
  await rules.getByRole('button', { name: 'Save rule set' }).click()
  await expect(rules.getByText('Rule set saved, inactive.')).toBeVisible()
})

test('senders get one automatic reply until its text changes', async ({ page }) => {
  const cleo = 'cleo@tavro.test'
  const replies = await openDialog(page, cleo, 'Set up', 'Automatic replies')
  const replyCount = () => mail.sent().filter(({ from }) => from === cleo).length
  const save = async (message: string) => {
    await replies.getByLabel('Automatic reply message').fill(message)
    // Another computer saves rules at the same time.
    mail.account(cleo).saveScript({ name: `Rules until ${message}`, source: Buffer.from('keep;') })
    await replies.getByRole('button', { name: 'Save changes' }).click()
    await expect(replies.getByText('Automatic reply settings saved.')).toBeVisible()
  }
  // The extra header addresses the message to this user, because automatic replies are meant for
  // mail that names the recipient. The sender is the same each time, so a second reply would be a
  // repetition.
  const write = () => mail.deliver(cleo, `To: ${cleo}\r\n${messageSource(1)}`)

  await replies.getByLabel('Enable automatic replies').check()
  // Keeps the first 16 characters, which are the date, hours and minutes that the field accepts.
  // The value is in UTC although the field means local time, but the tests use whole days, and a
  // time zone can't turn yesterday into the future.
  const localTime = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 16)
  await replies.getByLabel('Automatic reply start').fill(localTime(-2))
  await replies.getByLabel('Automatic reply end').fill(localTime(-3))
  await replies.getByLabel('Automatic reply message').fill('Back on Monday')
  await replies.getByRole('button', { name: 'Save changes' }).click()
  await expect(replies.getByText('End time must be after start time.')).toBeVisible()
  await replies.getByLabel('Automatic reply end').fill(localTime(-1))
  await replies.getByRole('button', { name: 'Save changes' }).click()
  await expect(replies.getByText('The end time has passed, so nobody would get a reply.')).toBeVisible()
  await replies.getByLabel('Automatic reply end').fill(localTime(5))
  await save('Back on Monday')
  await expect(replies.getByText('Automatic replies are the active server script.')).toBeVisible()
  write()
  write()
  expect(replyCount()).toBe(1)
  await save('Back on Tuesday')
  write()
  // One reply for the two messages with the old text, and one for the new text.
  expect(replyCount()).toBe(2)
})

test('after a vacation, the page offers to reactivate the mail rules, but never turns off a new reply', async ({
  page,
}) => {
  const dora = mail.account('dora@tavro.test')
  const rules = dora.saveScript({ name: 'Mine', source: Buffer.from('keep;') })
  // With active rules of their own, users can't just enable replies, which would replace them.
  // That is why saving first leads to the confirmation below.
  dora.activateScript(rules.id)
  // The reply is set up before the vacation, and the page is used after it.
  await page.clock.setFixedTime('2026-01-01T08:00:00Z')
  const dialog = await openDialog(page, 'dora@tavro.test', 'Set up', 'Automatic replies')
  await dialog.getByLabel('Enable automatic replies').check()
  await dialog.getByLabel('Automatic reply message').fill('Back soon')
  await dialog.getByLabel('Automatic reply end').fill('2026-01-02T08:00')
  const confirmation = dialog.getByLabel('Pause these rules while enabling replies')
  await dialog.getByRole('button', { name: 'Save changes' }).click()
  await expect(confirmation).toBeFocused()
  await confirmation.check()
  await dialog.getByRole('button', { name: 'Save changes' }).click()
  await expect(dialog.getByText('Automatic reply settings saved.')).toBeVisible()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Close settings' }).click()
  const activeScript = () => dora.sieveScripts.all().find(({ isActive }) => isActive)?.name
  const otherDevice = new TestClient(mail, dora.login, dora.password)
  // The account has a single vacation response, and JMAP gives it the fixed id "singleton". A null
  // date removes the end, so the reply goes on.
  const changeEnd = (toDate: string | null) =>
    otherDevice.call('VacationResponse/set', { update: { singleton: { toDate } } })
  await expect(page.getByText('Your mail rules “Mine” have been off since your automatic reply.')).toBeVisible()
  await changeEnd(null)
  // The page still offers this from before the other device removed the end. Activating the rules
  // now would turn off a reply that is in use, so it must refuse and leave the vacation script
  // active.
  await page.getByRole('button', { name: 'Activate again' }).click()
  await expect(page.getByText('were changed on another device')).toBeVisible()
  expect(activeScript()).toBe('vacation')

  await changeEnd('2026-01-02T08:00:00Z')
  // Loads the state again now that the reply has an end in the past, so the same button may switch
  // back to the rules.
  await page.reload()
  await page.getByRole('button', { name: 'Activate again' }).click()
  await expect(page.getByText('Your mail rules are active again.')).toBeVisible()
  expect(activeScript()).toBe('Mine')
})
