/*
 * Checks the frame around Tavro's sections in a real browser: navigation drawers, keyboard focus,
 * the Back button, window titles, and layouts for small windows, large text and contrast themes.
 * Each test signs in as the same sample user and sets the window size it needs, as the size
 * decides whether the navigation is a drawer. The tests of Back treat history as a stack: opening
 * something adds an entry, going back closes the topmost element, and a null history state means
 * that no such entry is left.
 */
import { expect } from '@playwright/test'
import { HUMAN_PRESS, narrowWindow, pressEnter, signIn, stableBox, test } from './page.ts'

// At this width, the navigation is a drawer behind a button. Tests that need another layout resize
// the window themselves.
test.use({ viewport: { width: 1000, height: 800 } })

test('the navigation drawer keeps the focus, and returns it without closing the open message', async ({
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByText('Re: Willow Park: planting plan').first().click()
  const heading = page.getByRole('heading', { name: 'Re: Willow Park: planting plan' })
  await expect(heading).toBeVisible()

  const opener = page.getByRole('button', { name: 'Show mailbox navigation' })
  await opener.click()
  const drawer = page.getByRole('dialog', { name: 'Mailbox navigation' })
  const close = drawer.getByRole('button', { name: 'Close navigation' })
  await expect(close).toBeFocused()
  // The close button comes first in the drawer, so Shift+Tab has to wrap around to another element
  // inside it, and Tab has to wrap back. If the focus left the drawer, no focused element would be
  // found in it.
  await page.keyboard.press('Shift+Tab')
  await expect(close).not.toBeFocused()
  await expect(drawer.locator(':focus')).toBeVisible()
  await page.keyboard.press('Tab')
  await expect(close).toBeFocused()

  await page.keyboard.press('Escape')
  await expect(drawer).toBeHidden()
  await expect(opener).toBeFocused()
  // Escape must close only the drawer and not also the message behind it.
  await expect(heading).toBeVisible()
})

test('a dialog from the navigation drawer returns the focus to the page each time', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  const opener = page.getByRole('button', { name: 'Show contacts navigation' })
  const dialog = page.getByRole('dialog', { name: 'Address books' })
  // The code of the dialog is only loaded the first time.
  for (let round = 0; round < 2; round++) {
    // The drawer is opened with the keyboard so that its button has the focus beforehand and can
    // get it back.
    await opener.press('Enter', HUMAN_PRESS)
    await pressEnter(page.getByRole('button', { name: 'Manage address books' }))
    // Escape doesn't close a dialog that is still loading.
    await expect(dialog.getByLabel('Address book to manage')).toBeEnabled()
    await page.keyboard.press('Escape')
    await expect(dialog).toBeHidden()
    // The button that opened the dialog was in the drawer, which is closed by now. The focus has
    // to go to the drawer's own opener instead.
    await expect(opener).toBeFocused()
  }
})

test('the navigation starts at the top in each section, so that the Inbox is visible', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const click = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  // The pattern only fixes the beginning, as the button's name may continue after "Inbox".
  const inbox = page.getByRole('button', { name: /^Inbox/ }).first()
  // The same steps run for the permanent sidebar and for the drawer. A height of 420 pixels leaves
  // too little room for the whole navigation, so it can scroll.
  for (const isDrawer of [false, true]) {
    if (isDrawer) await narrowWindow(page, { width: 700, height: 420 })
    else await page.setViewportSize({ width: 1100, height: 420 })
    await click('Contacts')
    if (isDrawer) await click('Show contacts navigation')
    // The wheel acts on what is under the pointer, so the pointer must be over the navigation
    // first.
    await page.getByText('Manage address books').hover()
    await page.mouse.wheel(0, 900)
    // Proves that the navigation did scroll. Without this, the final check could pass for a list
    // that never left the top.
    await expect(page.getByText('All contacts').first()).not.toBeInViewport()
    if (isDrawer) await click('Close navigation')
    await click('Mail')
    if (isDrawer) await click('Show mailbox navigation')
    await expect(inbox).toBeInViewport()
  }
})

test('the "/" key leads to the search field in each section', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 1300, height: 800 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Mail comes last because it is already open after signing in; this way, each click changes the
  // section.
  const fields = {
    Contacts: 'Search contacts',
    Calendar: 'Search events',
    Tasks: 'Search tasks',
    Files: 'Search this folder',
    Mail: 'Search all mail',
  }
  for (const [section, field] of Object.entries(fields)) {
    await page.getByRole('button', { name: section, exact: true }).click()
    // The key is only pressed once the new section shows its field, or it could still reach the
    // previous section.
    await expect(page.getByLabel(field)).toBeVisible()
    await page.keyboard.press('/')
    await expect(page.getByLabel(field)).toBeFocused()
  }
})

test('a small laptop with enlarged text has room to write, and shows the buttons of a form', async ({
  page,
  tavro,
}) => {
  await page.setViewportSize({ width: 911, height: 427 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await expect(page.getByLabel('Message body')).toBeInViewport()
  // Typed without clicking a field first, so the composer has to put the focus into the recipient
  // field by itself.
  await page.keyboard.type('an')
  const suggestions = page.getByRole('listbox').getByRole('option')
  await expect(suggestions).toHaveCount(8)
  // Seven presses lead from the first suggestion, which is selected at the start, to the eighth.
  for (let index = 1; index < 8; index++) await page.keyboard.press('ArrowDown')
  // A ratio of 1 requires the whole option to be visible, so the list must fit into the low window
  // or scroll along with the selection.
  await expect(suggestions.last()).toBeInViewport({ ratio: 1 })
  await page.keyboard.press('Enter')
  await expect(page.getByLabel('Recipient', { exact: true })).toBeInViewport({ ratio: 0.9 })
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New Contact' }).click()
  await expect(page.getByRole('button', { name: 'Save contact' })).toBeInViewport({ ratio: 1 })
})

test('a contrast theme shows what is selected and done, and no text behind headers', async ({ page, tavro }) => {
  // Computed colors start with "rgb(" if they are opaque and with "rgba(" if they are partly or
  // fully transparent, so this pattern rejects a missing background.
  const opaque = /^rgb\(/
  await page.emulateMedia({ forcedColors: 'active' })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await expect(page.getByLabel('Message body')).toBeInViewport()
  await page.keyboard.type('an')
  // Forced colors replace the colors a page sets, so the selected option needs a background that
  // is still there in this mode.
  await expect(page.getByRole('listbox').getByRole('option', { selected: true })).toHaveCSS('background-color', opaque)
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  // A task that isn't done must not look done: its path needs to stay without a stroke although
  // the theme forces colors.
  await expect(page.locator('.task-row:not(.done) path').first()).toHaveCSS('stroke', 'none')

  await page.getByRole('button', { name: 'Files', exact: true }).click()
  // The rows scroll beneath the column headers and would show through a transparent background.
  await expect(page.locator('.file-columns')).toHaveCSS('background-color', opaque)
})

test('on a computer, Back closes a dialog, then returns from the calendar to mail', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'New Event' }).click()
  const title = page.getByLabel('Event title')
  // Only a changed form asks before it is discarded, so the title is filled in before going back.
  await title.fill('Swim')
  await page.goBack()
  await page.getByRole('button', { name: /Discard/ }).click()
  await expect(title).toBeHidden()
  // Puts the focus on an element that disappears with the calendar. Mail must then move it to the
  // first message, as the keyboard would otherwise have no starting point.
  await page.getByRole('button', { name: 'Refresh calendar' }).focus()
  await page.goBack()
  await expect(page.getByRole('heading', { name: 'Inbox' })).toBeVisible()
  await expect(page.locator('.message-row').first()).toBeFocused()

  // The tab shows the unread messages again after a click on "Mail", too.
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  // Leaving the calendar with the "Mail" button must also remove the history entry it added, just
  // as Back does.
  await expect.poll(() => page.evaluate(() => history.state)).toBeNull()
  // The DevTools protocol gives the title the browser holds for the tab, which can differ from
  // what the document reports. It works in Chromium only.
  const tab = await page.context().newCDPSession(page)
  await expect.poll(async () => (await tab.send('Target.getTargetInfo')).targetInfo.title).toMatch(/^Inbox \(\d+\)/)
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 } })

  test('Back closes the message and stays in Tavro, and the title shows the folder and its unread messages', async ({
    page,
    tavro,
  }) => {
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await expect(page).toHaveTitle(/^Inbox \(\d+\) · Tavro/)
    const row = page.getByText('Re: Willow Park: planting plan').first()
    const heading = page.getByRole('heading', { name: 'Re: Willow Park: planting plan' })
    await row.click()
    await expect(heading).toBeVisible()
    // Without an entry of its own for the open message, this would leave Tavro altogether.
    await page.goBack()
    await expect(heading).toBeHidden()
    await expect(row).toBeVisible()

    // If the message is closed with its button, no history entry remains.
    await row.click()
    await page.getByRole('button', { name: 'Back to inbox' }).click()
    await expect(row).toBeVisible()
    // Polls because the browser goes back in its history asynchronously, some time after the list
    // is visible again.
    const atStart = () => expect.poll(() => page.evaluate(() => history.state)).toBeNull()
    await atStart()

    // The same goes for a message that was open during a reload.
    await row.click()
    await expect(heading).toBeVisible()
    await page.reload()
    await expect(row).toBeVisible()
    await atStart()
    // The entry of the message may still lie ahead in the history. Going forward to it must
    // neither reopen the message nor leave an entry behind.
    await page.goForward()
    await atStart()
    await expect(row).toBeVisible()
  })

  test('Back closes a message that was opened before the phone was turned', async ({ page, tavro }) => {
    // Starts in landscape orientation, where message and list have a different layout. The reply
    // is opened there as well, so two elements are open when the phone is turned.
    await page.setViewportSize({ width: 844, height: 390 })
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    const row = page.getByText('Re: Willow Park: planting plan').first()
    await row.click()
    const reply = page.getByRole('button', { name: 'Reply', exact: true }).first()
    await reply.click()
    await expect(page.getByRole('dialog')).toBeVisible()
    await page.setViewportSize({ width: 390, height: 844 })
    // This button belongs to the phone layout. Waiting for it makes sure that the page has adapted
    // before Back is pressed.
    await expect(page.getByLabel('Back to inbox')).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('dialog')).toBeHidden()
    await expect(reply).toBeVisible()
    // The first Back closed only the reply. This one closes the message, although it was opened in
    // the other layout.
    await page.goBack()
    await expect(reply).toBeHidden()
    await expect(row).toBeVisible()
  })

  test('Back closes only the topmost element, and asks before discarding changes', async ({ page, tavro }) => {
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    const drawer = page.getByRole('dialog', { name: 'Calendar navigation' })
    await page.getByRole('button', { name: 'Show calendar navigation' }).click()
    await expect(drawer).toBeVisible()
    await page.goBack()
    await expect(drawer).toBeHidden()

    const editor = page.getByRole('dialog', { name: 'New event' })
    await page.getByRole('button', { name: 'New Event' }).click()
    await editor.getByLabel('Event title').fill('Swim')
    await page.goBack()
    const question = editor.getByRole('group', { name: 'Unsaved changes' })
    // The browser has already gone back when the question appears. Keeping the event must
    // therefore restore its history entry too, or the next Back would leave the calendar instead
    // of asking again.
    await question.getByRole('button', { name: 'Keep editing' }).click()
    await expect(editor.getByLabel('Event title')).toHaveValue('Swim')
    await page.goBack()
    await question.getByRole('button', { name: /Discard/ }).click()
    await expect(editor).toBeHidden()
    // Drawer and editor have used up their entries by now, so this Back leaves the calendar
    // itself.
    await page.goBack()
    await expect(page.getByRole('heading', { name: 'Inbox' })).toBeVisible()
    await expect.poll(() => page.evaluate(() => history.state)).toBeNull()

    await page.getByText('Re: Willow Park: planting plan').first().click()
    const message = page.getByRole('heading', { name: 'Re: Willow Park: planting plan' })
    await page.getByRole('button', { name: 'Reply', exact: true }).first().click()
    const composer = page.getByRole('dialog')
    await expect(composer).toBeVisible()
    // Two elements lie on top of each other here, the reply above the message, and each needs its
    // own Back.
    await page.goBack()
    await expect(composer).toBeHidden()
    await expect(message).toBeVisible()
    await page.goBack()
    await expect(message).toBeHidden()

    await page
      .getByRole('checkbox', { name: /^Select message from/ })
      .first()
      .check()
    await page.getByRole('button', { name: 'More selected message actions' }).click()
    const menu = page.getByRole('group', { name: 'More bulk actions' })
    await expect(menu).toBeVisible()
    await page.goBack()
    await expect(menu).toBeHidden()
    // A right click opens the context menu without pressing the button, so the selection stays and
    // can be ended by a separate Back below.
    await page.getByRole('button', { name: 'Clear selection' }).click({ button: 'right' })
    await expect(page.getByRole('menu')).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('menu')).toBeHidden()
    // Both menus are closed, which leaves the selection as the topmost element. Back clears it and
    // stays in the Inbox.
    await page.goBack()
    await expect(page.getByText('1 selected')).toBeHidden()
    await expect(page.getByRole('heading', { name: 'Inbox' })).toBeVisible()

    await page.getByRole('button', { name: 'Show mailbox navigation' }).click()
    await page.getByRole('dialog').getByRole('button', { name: /^Sent/ }).click()
    // Unlike a drawer or a dialog, another folder counts as a place to return to: from the
    // calendar, Back leads to "Sent" and only then to the Inbox. These two steps are the 2 in the
    // history state checked below.
    await expect(page.getByRole('heading', { name: 'Sent' })).toBeVisible()
    await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    // Chromium's own Back button skips entries that are only added after it was pressed.
    await expect.poll(() => page.evaluate(() => history.state)).toEqual({ covers: 2 })
    await page.goBack()
    await expect(page.getByRole('heading', { name: 'Sent' })).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('heading', { name: 'Inbox' })).toBeVisible()

    await page.getByRole('button', { name: 'Contacts', exact: true }).click()
    await page.getByRole('button', { name: 'Select contacts' }).click()
    // Selecting contacts is a layer above the section, so Back ends the selection and leaves the
    // contacts open.
    await page.goBack()
    await expect(page.getByRole('group', { name: 'Contact selection' })).toBeHidden()
    await expect(page.getByRole('heading', { name: 'All contacts' })).toBeVisible()
  })
})

test('text follows the font size of the browser, and a phone in landscape orientation shows mail', async ({
  tavro,
  page,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const rows = page.locator('.message-row')
  await page.setViewportSize({ width: 740, height: 360 })
  // Other tests may have added a message with an attachment, whose row is higher.
  await expect(rows.nth(1)).toBeInViewport({ ratio: 0.6 })

  await page.setViewportSize({ width: 1280, height: 800 })
  // Measured before the font size changes, as a base for the comparison below.
  const before = (await stableBox(rows.first())).height
  const browser = await page.context().newCDPSession(page)
  // Chromium's usual standard size is 16 pixels, so 24 enlarges text by 1.5. The 21 pixels
  // expected for the page correspond to 14 at the usual size. A size fixed in pixels would not
  // change.
  await browser.send('Page.setFontSizes', { fontSizes: { standard: 24 } })
  await expect(page.locator('body')).toHaveCSS('font-size', '21px')
  // The row has to grow by more than a fifth. The limit lies below the factor of 1.5 because
  // spacing need not grow along with the text.
  expect((await rows.first().boundingBox())!.height).toBeGreaterThan(before * 1.2)
  // Runs inside the page, so it can't use variables of the test. Content wider than its button
  // means that a name is cut off.
  const countTruncatedNames = () =>
    [...document.querySelectorAll('.concept-apps > button')].filter((name) => name.scrollWidth > name.clientWidth)
      .length
  expect(await page.evaluate(countTruncatedNames)).toBe(0)
  await page.getByText('Re: Willow Park: planting plan').first().click()
  // A message is shown in a document of its own inside a frame and inherits no font size from the
  // page, so it is checked separately.
  await expect(page.frameLocator('.email-frame-shell > iframe').locator('body')).toHaveCSS('font-size', '23px')
})
