/*
 * Changes settings through the user interface and checks that they survive a reload, that a
 * failure to store them is reported, and that the dialog can be used on a phone. One table drives
 * the first two tests: each row names a section to open, a control in it and a value, and the
 * value alone decides what kind of control is looked up, how it is changed and how it is checked.
 * Every test begins by signing in as the same sample user, and sections are reached through one
 * helper that opens the dialog if needed.
 */
import { expect, type Locator, type Page } from '@playwright/test'
import { HUMAN_PRESS, signIn, test } from './page.ts'

const settings = (page: Page) => page.getByRole('dialog', { name: 'Settings' })

/**
 * Can be called whether or not the dialog is open: the button is only pressed while the dialog
 * isn't visible. The returned locator is looked up anew on each use, so after another section is
 * opened it refers to that section's panel.
 */
async function openSection(page: Page, name: string): Promise<Locator> {
  const dialog = settings(page)
  if (!(await dialog.isVisible())) await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await dialog.getByRole('navigation').getByRole('button', { name }).click()
  return dialog.locator('.settings-panel')
}

/**
 * Each setting with its section, its control and its new value. Buttons are pressed, switches turned on or off, and
 * lists set.
 */
const SETTINGS: [section: string, control: string, value: string][] = [
  ['Account', 'Open Tavro with', 'mira@tavro.test'],
  ['Account', 'Sign out when idle', 'After 1 hour'],
  ['Appearance', 'Ember', 'pressed'],
  ['Appearance', 'Reading pane below', 'pressed'],
  ['Appearance', 'Show tags in message list', 'off'],
  ['Appearance', 'Hide all tags', 'on'],
  ['Appearance', 'Single messages', 'pressed'],
  ['Appearance', 'Roomy', 'pressed'],
  ['Appearance', 'Larger', 'pressed'],
  ['Reading', 'Mark as read', 'Never'],
  ['Reading', 'After archiving, deleting, or moving', 'Move to next message'],
  ['Reading', 'Prefer plain text', 'on'],
  ['Reading', 'Quick reply box', 'off'],
  ['Writing', 'Replies and reply all', 'released'],
  ['Writing', 'Position in replies', 'Below the quoted message'],
  ['Writing', 'Undo send', '10 seconds'],
]

/**
 * The value selects the role: "pressed" gives a button ("Ember"), "on" a checkbox ("Hide all
 * tags"), and other text such as "10 seconds" a list ("Undo send"). Button names must match
 * exactly, the others may match in part.
 */
function control(panel: Locator, name: string, value: string): Locator {
  if (['pressed', 'released'].includes(value)) return panel.getByRole('button', { name, exact: true })
  return ['on', 'off'].includes(value) ? panel.getByRole('checkbox', { name }) : panel.getByRole('combobox', { name })
}

/**
 * A click only toggles, so each row with a button or switch has to name the opposite of the
 * initial state. "Show tags in message list" can only be turned "off" if it starts turned on.
 */
async function changeSetting(panel: Locator, name: string, value: string): Promise<void> {
  const element = control(panel, name, value)
  if (['pressed', 'released', 'on', 'off'].includes(value)) await element.click()
  else await element.selectOption({ label: value })
}

/**
 * Both directions are checked: "released" requires aria-pressed to be "false", and "off" requires
 * an unchecked box. These assertions retry, so a section may still be rendering.
 */
async function expectSetting(panel: Locator, name: string, value: string): Promise<void> {
  const element = control(panel, name, value)
  if (['pressed', 'released'].includes(value))
    await expect(element).toHaveAttribute('aria-pressed', String(value === 'pressed'))
  else if (['on', 'off'].includes(value)) await expect(element).toBeChecked({ checked: value === 'on' })
  else await expect(element.locator('option:checked')).toHaveText(value)
}

test('every setting is kept after a reload', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  for (const [section, name, value] of SETTINGS) await changeSetting(await openSection(page, section), name, value)
  const privacy = await openSection(page, 'Privacy')
  // The capitals matter: after the reload, the permission is looked up with a case-sensitive
  // pattern in lower case.
  await privacy.getByLabel('Trusted sender domain').fill('Shop.Example')
  await privacy.getByRole('button', { name: 'Allow domain' }).click()

  const tags = await openSection(page, 'Folders & tags')
  await tags.getByRole('button', { name: 'Edit tags' }).click()
  const manager = page.getByRole('dialog', { name: 'Manage tags' })
  await manager.getByLabel('Tag name').fill('Boats')
  // Pressing "Done" with a name that isn't saved yet brings up a question. "Keep editing" must
  // preserve the draft, because "Create tag" then saves it without the name being typed again.
  await manager.getByRole('button', { name: 'Done' }).click()
  await manager.getByRole('button', { name: 'Keep editing' }).click()
  await manager.getByRole('button', { name: 'Create tag' }).click()
  await manager.getByRole('button', { name: 'Done' }).click()
  await tags.getByRole('button', { name: 'Edit tag Boats' }).click()
  await tags.getByLabel('Tag name').fill('Rowing')
  await tags.getByRole('button', { name: 'Urgent' }).click()
  await tags.getByRole('button', { name: 'Save tag' }).click()
  // Waits until the renamed tag is listed, so that the reload doesn't overtake the saving.
  await expect(tags.getByRole('button', { name: 'Edit tag Rowing' })).toBeVisible()

  await page.reload()
  for (const [section, name, value] of SETTINGS) await expectSetting(await openSection(page, section), name, value)
  await expect(settings(page).getByRole('navigation')).toContainText('Ember, roomy')
  await (await openSection(page, 'Folders & tags')).getByRole('button', { name: 'Edit tag Rowing' }).click()
  await expect(settings(page).getByRole('button', { name: 'Urgent' })).toHaveAttribute('aria-pressed', 'true')
  const remove = (await openSection(page, 'Privacy')).getByRole('button', { name: /permission shop.example$/ })
  await remove.click()
  await expect(remove).toBeHidden()
  const writing = await openSection(page, 'Writing')
  // A setting that was loaded from storage can be changed again. "Off" with a capital is an option
  // of the list; only the lower-case "off" would mean a checkbox.
  await changeSetting(writing, 'Undo send', 'Off')
  await expectSetting(writing, 'Undo send', 'Off')
})

test('reports if the browser cannot store settings', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Replaced on the prototype, setItem fails for local and session storage alike. This happens
  // after signing in, so only later writes are affected, and it lasts until the page is loaded
  // again.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('The quota has been exceeded.', 'QuotaExceededError')
    }
  })
  // "Ember" is left out, which leaves 15 of the 16 rows.
  for (const [section, name, value] of SETTINGS.filter(([, name]) => name !== 'Ember')) {
    // Opening another section removes the previous alert.
    await openSection(page, section === 'Account' ? 'Reading' : 'Account')
    // The detour above is never the section itself: "Account" goes through "Reading", and the
    // others go through "Account". An alert found now therefore belongs to this change.
    const panel = await openSection(page, section)
    await changeSetting(panel, name, value)
    // The alert must be visible without scrolling. The control's name is passed along so that a
    // failure tells which row it was.
    await expect(panel.getByRole('alert').filter({ hasText: /could not (be )?save/ }), name).toBeInViewport()
  }
  const privacy = await openSection(page, 'Privacy')
  await privacy.getByLabel('Trusted sender domain').fill('shop.example')
  await privacy.getByRole('button', { name: 'Allow domain' }).click()
  await expect(privacy.getByRole('alert')).toHaveText('This device could not save image permissions.')
})

test('on a phone, the settings start with their sections, and Escape returns to them', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 390, height: 844 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Show mailbox navigation' }).click()
  const panel = await openSection(page, 'Reading')
  await expect(panel.getByRole('heading', { name: 'Reading' })).toBeVisible()
  // For the drawer, the settings and the section. Back buttons skip entries that are only added after they were pressed.
  await expect.poll(() => page.evaluate(() => history.state)).toEqual({ covers: 3 })
  await page.keyboard.press('Escape', HUMAN_PRESS)
  // The first Escape closes only the section. The dialog stays open with its list of sections,
  // where the search field is.
  await expect(panel).toBeHidden()

  const search = settings(page).getByLabel('Find a setting')
  await search.fill('lucent')
  // A list of patterns also fixes the number of buttons: one without text, then the single
  // matching section.
  await expect(settings(page).getByRole('navigation').getByRole('button')).toHaveText([/^$/, /Appearance/])
  await search.fill('nonsense')
  await expect(settings(page).getByRole('status')).toHaveText('No setting matches “nonsense”.')
  // In the search field, Escape closes the whole dialog even though the field still contains text.
  await search.press('Escape')
  await expect(settings(page)).toBeHidden()
})
