/*
 * Tests mail templates from the settings to the composer: creating, exporting, importing, filling
 * in and inserting them, in plain and formatted messages. The first test is one long story whose
 * steps build on each other, since the template made in the settings is inserted later and the
 * resulting message becomes a second template. The shorter tests check focus, slow or failed
 * loading, and errors. Text is often typed with the bare keyboard, so it lands correctly only if
 * the focus and the cursor are where a user expects them.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect } from '@playwright/test'
import { accountButton, signIn, test } from './page.ts'
import { startTavro, testServer } from './tavro.ts'

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('creates a template in the settings and inserts it into a message, with field values exactly as typed', async ({
  page,
  mail,
}) => {
  // The first test creates its own session directory and server instead of using the server that
  // the other tests receive.
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await accountButton(page).click()
  await page.getByRole('button', { name: /^Writing/ }).click()
  await page.getByRole('button', { name: 'Manage templates' }).click()
  // The pattern is loose because the title of the dialog changes between its views, and this
  // locator is used for all of them.
  const dialog = page.getByRole('dialog', { name: /template/ })
  await dialog.getByRole('button', { name: 'New template' }).click()
  await dialog.getByLabel('Template title').fill('Offer')
  // Words in double braces are fields. The company must be typed in when inserting, while the
  // sender's name is filled in from the account.
  await dialog.getByLabel('Template subject').fill('Offer for {{company}}')
  await dialog.getByLabel('Template body').fill('Dear {{company}}, regards, {{sender_name}}')
  await dialog.getByRole('button', { name: 'Save template' }).click()
  await expect(dialog.getByRole('heading', { name: 'Edit mail template' })).toBeVisible()
  await expect(dialog.getByRole('status')).toHaveText('Template saved.')
  await dialog.getByRole('button', { name: 'Back to templates' }).click()
  // Starts waiting before the click. A download that begins at once could otherwise be missed.
  const download = page.waitForEvent('download')
  await dialog.getByRole('button', { name: 'Export all templates' }).click()
  const file = await (await download).path()
  expect(JSON.parse(readFileSync(file, 'utf8')).items).toMatchObject([{ title: 'Offer' }])
  // Imports the file that was just exported. Its template exists already, so there is nothing to
  // import and the button stays disabled.
  await dialog.locator('input[type=file]').setInputFiles({ name: 'a.json', mimeType: '', buffer: readFileSync(file) })
  await expect(dialog.getByRole('button', { name: 'Import 0 templates' })).toBeDisabled()
  await dialog.getByRole('button', { name: 'Back to templates' }).click()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Close settings' }).click()

  await page.getByRole('button', { name: 'Compose' }).click()
  const composer = page.getByRole('dialog', { name: 'New message' })
  await composer.getByLabel('Message body').fill('PS: see you')
  // Puts the cursor before the existing text, so the template has to appear in front of it.
  await composer.getByLabel('Message body').press('ControlOrMeta+Home')
  await composer.getByRole('button', { name: 'Templates' }).click()
  await dialog.getByRole('button', { name: 'Done' }).click()
  // Closing the dialog without choosing anything must return the focus to the text.
  await expect(composer.getByLabel('Message body')).toBeFocused()
  await composer.getByRole('button', { name: 'Templates' }).click()
  await dialog.getByRole('button', { name: /^Offer/ }).click()
  // The company has no value yet, and a message must not go out with an open field.
  await expect(dialog.getByRole('button', { name: 'Insert template' })).toBeDisabled()
  // Contains markup and "$&", which stands for the matched text in a JavaScript replacement
  // string. Both must arrive in the message exactly as typed.
  await dialog.getByLabel('Template field company').fill('<b>$&</b>')
  // The template can be inserted even if its last use can't be saved.
  await page.route('**/api/mail-templates*', (call) => call.abort(), { times: 1 })
  await dialog.getByRole('button', { name: 'Insert template' }).click()
  await expect(composer.getByLabel('Subject')).toHaveValue('Offer for <b>$&</b>')
  await expect(composer.getByLabel('Message body')).toBeFocused()
  // One undo has to remove the entire template and leave the earlier text intact.
  await page.keyboard.press('ControlOrMeta+Z')
  await expect(composer.getByLabel('Message body')).toHaveValue('PS: see you')
  // After the redo, the cursor must be behind the template again, because the next words are typed
  // there.
  await page.keyboard.press('ControlOrMeta+Shift+Z')
  await page.keyboard.type('And ')
  await expect(composer.getByLabel('Message body')).toHaveValue(
    'Dear <b>$&</b>, regards, Mira Lindqvist\n\nAnd PS: see you',
  )

  // Save the message as a template. It has no images, and nothing to discard until the user types.
  await composer.getByRole('button', { name: 'Formatting' }).click()
  // Images can be added only after the formatted editor has loaded.
  await expect(composer.getByRole('button', { name: 'Insert image' })).toBeEnabled()
  const dot = Buffer.from(PIXEL, 'base64')
  await composer.getByLabel('Choose inline images').setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer: dot })
  await expect(composer.locator('.rich-text img')).toBeVisible()
  // Makes the message 21 lines long: "- one" and twenty times "two".
  await page.keyboard.type(`- one${'\ntwo'.repeat(20)}`)
  await composer.getByRole('button', { name: 'Templates' }).click()
  await dialog.getByLabel('Search templates').fill('offer')
  await dialog.getByRole('button', { name: 'Save this message as a template' }).click()
  await dialog.getByRole('button', { name: 'Back to templates' }).click()
  // Going back must not ask about unsaved changes, and the search has to be as it was before.
  await expect(dialog.getByLabel('Search templates')).toHaveValue('offer')
  await dialog.getByRole('button', { name: 'Save this message as a template' }).click()
  await dialog.getByLabel('Template title').fill('Pictured')
  await dialog.getByRole('button', { name: 'Save template' }).click()
  await expect(dialog.getByRole('heading', { name: 'Edit mail template' })).toBeVisible()
  await dialog.getByRole('button', { name: 'Close templates' }).click()
  await composer.getByRole('button', { name: 'Close composer' }).click()

  // Inserting it formats a plain text message. The text is kept, and the cursor is after the template.
  await page.getByRole('button', { name: 'Compose new message' }).click()
  // The line break, the indentation and the tab would collapse in ordinary HTML, so they show
  // whether the conversion keeps them.
  await composer.getByLabel('Message body').fill('Prices:\n  one\tfive')
  await composer.getByRole('button', { name: 'Templates' }).click()
  await dialog.getByRole('button', { name: /^Pictured/ }).click()
  // Dark words and colored cells would be hard to read on the page's own background.
  await expect(dialog.locator('.template-preview .rich-text')).toHaveCSS('background-color', 'rgb(255, 255, 255)')
  await dialog.getByRole('button', { name: 'Insert template' }).click()
  const text = composer.locator('.rich-text')
  await expect(text).toBeFocused()
  await page.keyboard.type(' Bye')
  // Expects the indentation as two spaces and the tab as four, then the template, then the word
  // typed last. The "s" flag lets the dot match across lines, and the kinds of spaces may differ.
  await expect.poll(() => text.innerText()).toMatch(/^Prices:\n\s\sone\s{4}five\n\nDear .*see you\s+Bye\s*$/s)
  // This test started the server itself, so it also has to stop it.
  await tavro.close()
})

test.describe('with a session directory', () => {
  test.use({ hasSessionDirectory: true })

  test('keeps the caret when a template is formatted', async ({ page, tavro }) => {
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Compose new message' }).click()
    await page.getByRole('button', { name: 'Templates' }).click()
    await page.getByRole('button', { name: 'New template' }).click()
    const body = page.getByLabel('Template body')
    // Filling leaves the cursor at the end. The words typed after the formatting show whether it
    // is still there.
    await body.fill('Dear\tpond')
    await page.getByRole('button', { name: 'Format template' }).click()
    await expect(body).toBeFocused()
    await page.keyboard.type(' Ada')
    // The comparison treats any run of whitespace as one space, so it doesn't depend on how the
    // tab was converted.
    await expect(body).toHaveText('Dear pond Ada')
  })

  test('people can go on writing a formatted message after a look at the templates', async ({ page, tavro }) => {
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Compose new message' }).click()
    await page.getByRole('button', { name: 'Formatting' }).click()
    const body = page.getByLabel('Message body')
    await body.click()
    await page.keyboard.type('Hello')
    // On a slow connection, people want to close the templates before these have loaded.
    await page.route('**/api/mail-templates?*', async (route) => {
      // Half a second is enough to click "Done" while the list is still loading.
      await new Promise((resolve) => setTimeout(resolve, 500))
      await route.continue()
    })
    await page.getByRole('button', { name: 'Templates' }).click()
    await page.getByRole('button', { name: 'Done' }).click()
    // The late response must not take the focus away from the message, or the next words would be
    // lost.
    await expect(body).toBeFocused()
    await page.keyboard.type(' Ada')
    await expect(body).toHaveText('Hello Ada')
  })

  test('typing does not cover an error with the templates', async ({ page, tavro }) => {
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Compose new message' }).click()
    const composer = page.getByRole('dialog', { name: 'New message' })
    await composer.getByLabel('Subject').fill('Pond')
    // Without a recipient, sending fails and the composer shows an error.
    await composer.getByRole('button', { name: 'Send', exact: true }).click()
    await expect(composer.getByRole('alert')).toBeVisible()
    // A letter typed while the error is shown must not open the templates on top of it.
    await page.keyboard.press('t')
    // The click doubles as the check: it waits until the button can be reached, and would time out
    // if another dialog covered it.
    await composer.getByRole('button', { name: 'Close composer' }).click()
  })
})

test.describe('on a phone', () => {
  test.use({ hasSessionDirectory: true, viewport: { width: 360, height: 640 } })

  test('an error is not cut off if the templates cannot be loaded', async ({ page, tavro }) => {
    // Set up before the page opens, so that the dialog's code can't be loaded in advance either.
    await page.route('**/assets/TemplatesDialog*', (route) => route.abort())
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Compose new message' }).click()
    await page.getByRole('button', { name: 'Templates' }).click({ timeout: 10_000 })
    // A ratio of 1 requires the whole button to be within the small screen, not just a part of it.
    await expect(page.getByRole('button', { name: 'Try again' })).toBeInViewport({ ratio: 1 })
  })
})
