/*
 * Drives the mail, calendar, files and contacts pages with low-level mouse, touch and key input,
 * and checks that extra clicks, held keys, small movements and a changing window height do no
 * harm. A hook signs in before each test, so the tests begin on a loaded page. Many of them
 * measure an element with stableBox and then send input to bare coordinates, because a locator's
 * own click would look for its target again, while a hand does not. Groups for phones, tablets and
 * other languages set the browser options first and then use the same helpers. The changes a test
 * makes to styles, window size or stored settings apply to its own page.
 */
import { expect, type Locator, type Page } from '@playwright/test'
import { HUMAN_PRESS, messageSource, narrowWindow, pressEnter, signIn, stableBox, test } from './page.ts'

/**
 * The match is exact because many names contain each other: a loose "Formatting" would also find
 * "Keep formatting" and "More formatting", and Playwright refuses to click when a locator matches
 * several elements.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

// Also runs for the tests in the groups below, after their options have been applied, so the page
// loads with the viewport, touch support and language of the group.
test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
})

/** Clicks twice in the same place, whatever is there the second time. */
async function doubleClick(page: Page, target: Locator): Promise<void> {
  // The place is measured once, before the first click. If a dialog opens there in the meantime,
  // the second click hits the dialog, which is what the tests want to provoke.
  const { x, y, width, height } = await stableBox(target)
  await page.mouse.dblclick(x + width / 2, y + height / 2, { delay: 30 })
}

/** Holds a finger on the screen until the page closes. */
async function holdFinger(page: Page, x: number, y: number): Promise<void> {
  // A DevTools session exists only in Chromium, so tests that hold a finger down can't run in
  // other browsers.
  const devTools = await page.context().newCDPSession(page)
  // Turns the mouse events sent below into touches. A press without a release then becomes a long
  // press.
  await devTools.send('Emulation.setEmitTouchEventsForMouse', { enabled: true, configuration: 'mobile' })
  const press = { type: 'mousePressed', x, y, button: 'left', clickCount: 1 } as const
  // Not awaited, because the finger is never lifted and the answer may still be due when the page
  // closes. The empty catch keeps that from becoming an unhandled rejection.
  devTools.send('Input.dispatchMouseEvent', press).catch(() => {})
}

test('a double click opens a dialog once, and its first field has the focus', async ({ page }) => {
  for (const [section, opener, field] of [
    ['Mail', 'Search options', 'Search words'],
    ['Calendar', 'New Event', 'Event title'],
    ['Files', 'New folder', 'Folder name'],
  ] as const) {
    await button(page, section).click()
    await expect(button(page, opener)).toBeVisible()
    await doubleClick(page, button(page, opener))
    const input = page.getByRole('dialog').getByLabel(field)
    await expect(input).toBeFocused()
    // Goes to whatever has the focus, not to the field as such. A late change of focus would
    // therefore lose letters and leave less than "Swim".
    await page.keyboard.type('Swim')
    await expect(input).toHaveValue('Swim')
    // Removes the open dialog, so that the button of the next section can be clicked.
    await page.reload()
  }
})

test('a double click on "Formatting" does not switch it off again', async ({ page }) => {
  await button(page, 'Compose new message').click()
  await doubleClick(page, button(page, 'Formatting'))
  // The first click brings up "Plain text". If the second one had counted as a click on it, "Keep
  // formatting" would be visible by now, as it is after the single, deliberate click below.
  await expect(button(page, 'Plain text')).toBeVisible()
  await expect(button(page, 'Keep formatting')).toBeHidden()
  await button(page, 'Plain text').click()
  await expect(button(page, 'Keep formatting')).toBeVisible()
})

test('a message can be written after a click beside "Formatting", right above the text', async ({ page }) => {
  await button(page, 'Compose new message').click()
  const { x, y } = await stableBox(button(page, 'Formatting'))
  // This is 200 pixels left of the button and 5 below its top edge, so it misses the button. The
  // word typed next arrives only if this click has put the focus into the message.
  await page.mouse.click(x - 200, y + 5)
  await page.keyboard.type('Water')
  await expect(page.getByLabel('Message body')).toHaveValue('Water')
})

/**
 * Playwright options by device. The empty object keeps the defaults, and the loop registers the
 * same test once for each entry, with the key as part of its name.
 */
const devices = { 'a computer': {}, 'a tablet with a keyboard': { hasTouch: true, isMobile: true } }
for (const [device, options] of Object.entries(devices))
  test.describe(`on ${device}`, () => {
    test.use(options)

    test('people can go on writing after they have attached or removed a file or saved the draft', async ({ page }) => {
      await button(page, 'Compose new message').first().click()
      await page.getByLabel('Message body').click()
      await button(page, 'Formatting').click()
      const body = page.getByRole('textbox', { name: 'Message body' })
      await expect(body).toBeFocused()
      await page.keyboard.type('The form')
      // Waiting has to begin before the click, or the event could pass unnoticed. The promise is
      // awaited only after the click that triggers it.
      const chooser = page.waitForEvent('filechooser')
      await button(page, 'Attach files').click()
      await (await chooser).setFiles({ name: 'form.txt', mimeType: 'text/plain', buffer: Buffer.from('Name:') })
      await expect(button(page, 'Remove form.txt')).toBeEnabled()
      // From here on, nothing clicks into the message again. Each piece of text arrives only if
      // the focus and the caret came back by themselves after the button before it, and the
      // sentence checked at the end shows which piece was lost.
      await page.keyboard.type(' is for')
      await button(page, 'Save draft').click()
      await expect(page.getByText('Saved to Drafts')).toBeVisible()
      await page.keyboard.type(' the trip')
      await button(page, 'Remove form.txt').click()
      await page.keyboard.type(' home')
      await expect(body).toHaveText('The form is for the trip home')
    })
  })

test('what is typed after Tab stays in the message', async ({ page }) => {
  // Used for the quick reply, the plain message and the formatted one. The expected result has
  // four spaces where Tab was pressed, and the words after it must follow in the same field.
  const typeAmount = async () => {
    await page.keyboard.type('Oars:')
    await page.keyboard.press('Tab')
    // Safari forgets where the caret was in formatted text.
    await page.evaluate(() => getSelection()!.removeAllRanges())
    await page.keyboard.type('Two of them')
  }
  await page.locator('.message-row').first().click()
  const quickReply = page.getByLabel(/^Quick reply to/)
  await quickReply.click()
  await typeAmount()
  await expect(quickReply).toHaveValue('Oars:    Two of them')
  await button(page, 'Compose new message').click()
  const body = page.getByLabel('Message body')
  await body.click()
  // Safari skips buttons by default, so Tab leads to a menu.
  const buttons = page.getByRole('dialog').locator('button, summary')
  await buttons.evaluateAll((elements) => {
    for (const element of elements) element.setAttribute('tabindex', '-1')
  })
  await typeAmount()
  await expect(body).toHaveValue('Oars:    Two of them')
  await button(page, 'Formatting').click()
  await expect(button(page, 'Plain text')).toBeVisible()
  // Moves the caret behind the text carried over from the plain message. The second round is
  // appended there, so the expected text is the phrase twice with nothing in between.
  await body.press('Control+End')
  await typeAmount()
  await expect(body).toHaveText('Oars:    Two of themOars:    Two of them')
  const delivery = page.getByLabel('Delivery', { exact: true })
  // Tab must still be a way out of the text when nothing is typed after it. The loop has no limit
  // of its own: if the menu never gets the focus, only the timeout of the test ends it.
  while (!(await delivery.evaluate((menu) => menu.matches(':focus')))) await page.keyboard.press('Tab')
  // In a focused menu, a letter chooses the option that begins with it. Here that is "Send later",
  // whose value is "later".
  await page.keyboard.press('s')
  await expect(delivery).toHaveValue('later')
})

test('the next quick reply can be typed immediately after one was sent', async ({ page }) => {
  await page.locator('.message-row').first().click()
  const field = page.getByLabel(/^Quick reply to/)
  await field.click()
  // The composer loads with the first reply, which takes longer.
  for (const text of ['Yes', 'At nine', 'With cake']) {
    await page.keyboard.type(text)
    await expect(field).toHaveValue(text)
    await page.keyboard.press('Control+Enter')
    // An empty field shows that the reply has been taken. Only when the field can also be edited
    // and has the focus does the next round type, since its letters would be lost otherwise.
    await expect(field).toHaveValue('')
    await expect(field).toBeEditable()
    await expect(field).toBeFocused()
  }
  // The first Escape leaves the field, and the second one closes the message.
  await page.keyboard.press('Escape', HUMAN_PRESS)
  await expect(page.locator('.reader-scroll')).toBeFocused()
  await page.keyboard.press('Escape', HUMAN_PRESS)
  await expect(page.locator('.message-row').first()).toBeFocused()
})

test('a double click on a word of a quick reply selects it, even if "Send" is out of sight', async ({ page }) => {
  await page.locator('.message-row').first().click()
  const field = page.getByLabel(/^Quick reply to/)
  await field.click()
  await page.keyboard.type('Ladders')
  // Takes the focus out of the field, so that the double click below has to bring it back, with
  // whatever scrolling that causes between the two clicks.
  await page.keyboard.press('Escape')
  await field.evaluate((text) => {
    const scroller = text.closest('.scroller')!
    // Places the top of the field 40 pixels above the lower edge of the scroller, which leaves
    // what is further down out of sight. With the field at 700 and the edge at 600, it scrolls by
    // 700 + 40 - 600 = 140, and the field ends up at 560.
    scroller.scrollTop += text.getBoundingClientRect().top + 40 - scroller.getBoundingClientRect().bottom
  })
  const { x, y } = await stableBox(field)
  await page.mouse.dblclick(x + 30, y + 20, { delay: 50 })
  const selection = () => field.evaluate((text: HTMLTextAreaElement) => [text.selectionStart, text.selectionEnd])
  // "Ladders" has seven letters, so 0 to 7 is the whole word. If the text had moved between the
  // clicks, the range would be different or empty.
  expect(await selection()).toEqual([0, 7])
})

test('a second click on "Review changes" does not delete the contacts', async ({ page }) => {
  await button(page, 'Contacts').click()
  await button(page, 'Select contacts').click()
  await button(page, 'Select loaded').click()
  await button(page, 'Change selected').click()
  await page.getByLabel('Contact bulk action').selectOption('Delete contacts')
  // Keeps the buttons as they are right after the review.
  await page.addStyleTag({ content: '.dialog-foot > button { animation-play-state: paused !important }' })
  await pressEnter(button(page, 'Review changes'))
  const apply = page.getByRole('button', { name: /^Delete \d+ contacts$/ })
  // The button that deletes is already enabled, so pointer-events is what keeps a second click
  // away from it. With its animation paused, this state lasts long enough to be read.
  await expect(apply).toBeEnabled()
  await expect(apply).toHaveCSS('pointer-events', 'none')
})

test('a double click opens a folder, but no folder inside it, and selects no text there', async ({ page, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  let folder = files.find('Home')!
  // Builds A, with B inside it and C inside B. Each copy takes its other fields from the folder
  // before it, and its parent is that folder's id, except for A, which has no parent and so
  // appears at the top level.
  for (const name of ['A', 'B', 'C']) folder = files.add({ ...folder, name, parentId: name === 'A' ? null : folder.id })
  // The locator is resolved again whenever it is used. After a folder has opened, the same
  // variable means the first row inside that folder.
  const row = page.locator('.file-row').first()
  await button(page, 'Files').click()
  await doubleClick(page, row.filter({ hasText: 'A' }))
  await expect(row).toContainText('B')
  expect(await page.evaluate(() => getSelection()?.isCollapsed)).toBe(true)
  await row.filter({ hasText: 'B' }).click()
  await expect(row).toContainText('C')
  // Continues the click on B as the second half of a double click. The mouse is still in the same
  // place, but C is there by now, so this tests a second press that comes after the new rows have
  // appeared.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  // The heading would be "C" if the second press had opened the inner folder.
  await expect(page.getByRole('heading', { name: 'B', exact: true })).toBeVisible()
})

test('a double click opens the details of a file, but nothing inside them', async ({ page }) => {
  await button(page, 'Files').click()
  const { x, y, width, height } = await stableBox(page.locator('.file-row', { hasText: 'Books to read' }))
  await page.evaluate(() => {
    // Leaves a mark on the body when a press lands in the details. The mark stays there, so it can
    // be checked after both clicks are over.
    const press = ({ target }: MouseEvent) => {
      if ((target as Element).closest('.file-pane')) document.body.dataset.hit = 'details'
    }
    // Listens in the capture phase on the window, before handlers further down can stop the event.
    window.addEventListener('mousedown', press, true)
  })
  // The details open under the pointer.
  await page.mouse.dblclick(x + width - 60, y + height / 2, { delay: 30 })
  await expect(page.getByLabel('File details', { exact: true })).toBeVisible()
  // Checked after the details are visible. Before that, the count would be zero even if the second
  // click were still to come.
  await expect(page.locator('[data-hit]')).toHaveCount(0)
})

test('a double click opens a message, but nothing inside it', async ({ page, sampleServer }) => {
  const source = messageSource(1, 'Winter sale', 'Content-Type: text/html\r\n')
  // The sample text contains "Hello", which is exchanged for a link, so the message has something
  // that a second click could open.
  await sampleServer.deliver('mira@tavro.test', source.replace('Hello', '<a href="https://shop.example/">Buy now</a>'))
  await page.evaluate(() => localStorage.setItem('tavro.reading-layout.v1', 'list'))
  await page.reload()
  await page.getByText('Winter sale').click()
  const reply = button(page, 'Reply')
  // Tries the second half of the double click on two targets: the link inside the frame, where the
  // events belong to another document, and a button of the page itself.
  for (const target of [page.frameLocator('iframe').getByRole('link', { name: 'Buy now' }), reply]) {
    await target.hover()
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
  }
  await expect(page.getByRole('dialog')).toHaveCount(0)
  // An ordinary click must work again, which shows that "Reply" ignored the earlier press only
  // because it was the second of a pair.
  await reply.click()
  await expect(page.getByRole('dialog')).toBeVisible()
  // A link that had been followed would have opened another page in this context, so a single page
  // means that it was not.
  expect(page.context().pages()).toHaveLength(1)
})

test('a click opens a picture even if the mouse moves a little', async ({ page }) => {
  await button(page, 'Files').click()
  await page.getByRole('button', { name: /^Pond Folder/ }).click()
  await button(page, 'Grid view').click()
  const picture = page.locator('.file-row', { hasText: 'pond-sketch.png' }).locator('img')
  const { x, y } = await stableBox(picture)
  await page.mouse.move(x + 20, y + 20)
  await page.mouse.down()
  // Moves ten pixels in four steps while the button is down. Browsers can take this for the start
  // of dragging the image, and then no click follows.
  await page.mouse.move(x + 30, y + 20, { steps: 4 })
  await page.mouse.up()
  await expect(page.getByRole('heading', { name: 'pond-sketch.png' })).toBeVisible()
})

test('a click into selected text ends the selection even if the mouse moves a little', async ({ page }) => {
  await button(page, 'Compose new message').click()
  const text = page.getByLabel('Message body')
  await text.click()
  await page.keyboard.type('Water')
  // The first round uses the plain field, the second the formatted one with the same text. The box
  // is measured again each time, since switching changes the layout.
  for (const isFormatted of [false, true]) {
    if (isFormatted) await button(page, 'Formatting').click()
    await text.press('Control+A')
    const { x, y } = await stableBox(text)
    await page.mouse.move(x + 30, y + 30)
    await page.mouse.down()
    await page.mouse.move(x + 40, y + 30, { steps: 4 })
    await page.mouse.up()
    // Polls because the selection may end only after the button was released. Pressing on selected
    // text can start a drag of that text, which would leave it selected.
    await expect.poll(() => page.evaluate(() => String(getSelection()))).toBe('')
  }
})

test('a click on "Call" counts even if the mouse moves a little', async ({ page }) => {
  await button(page, 'Contacts').click()
  await page.getByText('Ebba Ekdahl').click()
  const call = page.getByRole('link', { name: 'Call' })
  const { x, y } = await stableBox(call)
  // Must not be awaited here, because it settles only when the link is clicked, and the press
  // comes afterwards. Without a click, the last line waits until the test times out.
  const clicked = call.evaluate((link) => new Promise((resolve) => link.addEventListener('click', resolve)))
  await page.mouse.move(x + 20, y + 10)
  await page.mouse.down()
  await page.mouse.move(x + 30, y + 10, { steps: 4 })
  await page.mouse.up()
  await clicked
})

test('tags are moved by dragging their names, and by clicks while the mouse moves a little', async ({ page }) => {
  await button(page, 'Manage message tags').click()
  for (const name of ['Boat', 'Pond']) {
    await page.getByLabel('Tag name').fill(name)
    await page.keyboard.press('Enter')
    // Waits until the tag is in the list before the next name is filled in, so that "Boat" is
    // certain to come before "Pond".
    await expect(button(page, `Edit tag ${name}`)).toBeVisible()
  }
  // The arrow belongs to a row that can be dragged, so the ten pixels of movement could be taken
  // for a drag. "Pond" in front shows that the press counted as a click on the arrow.
  const { x, y } = await stableBox(button(page, 'Move Pond up'))
  await page.mouse.move(x + 8, y + 15)
  await page.mouse.down()
  await page.mouse.move(x + 18, y + 15, { steps: 4 })
  await page.mouse.up()
  const names = page.locator('.tag-rows .tag-name')
  await expect(names).toHaveText(['Pond', 'Boat'])
  // A real drag by the name must still work, and it restores the first order.
  await names.last().dragTo(names.first())
  await expect(names).toHaveText(['Boat', 'Pond'])
})

test('a double click on "Create new label" asks for its name', async ({ page }) => {
  await page.locator('.message-row').first().click()
  await button(page, 'Labels').click()
  await button(page, 'Create new label').dblclick()
  // The first click brings up the field, and the second one must not take the focus away from it.
  await expect(page.getByLabel('New label name')).toBeFocused()
})

test('a click on the name of a checkbox or of details counts even if the mouse moves a little', async ({ page }) => {
  // Presses on the visible name, not on the control, and moves ten pixels sideways. That is enough
  // to begin selecting text, which must not cost the click.
  const click = async (name: string) => {
    const { x, y } = await stableBox(page.getByText(name, { exact: true }))
    await page.mouse.move(x + 30, y + 8)
    await page.mouse.down()
    await page.mouse.move(x + 40, y + 8, { steps: 3 })
    await page.mouse.up()
  }
  await click('Select loaded')
  await expect(page.getByLabel('Select loaded messages')).toBeChecked()
  await button(page, 'Compose new message').click()
  await click('Delivery options')
  await expect(page.locator('.composer details')).toHaveAttribute('open')
})

test('a click on a button or a message counts even if its text is selected and the mouse moves a little', async ({
  page,
}) => {
  const click = async (target: Locator) => {
    const { x, y } = await stableBox(target)
    // Selects the whole page after measuring and before pressing, so the press lands on selected
    // text. Moving from there would normally drag the text instead of clicking.
    await page.evaluate(() => getSelection()!.selectAllChildren(document.body))
    await page.mouse.move(x + 10, y + 8)
    await page.mouse.down()
    await page.mouse.move(x + 20, y + 8, { steps: 4 })
    await page.mouse.up()
  }
  // Counted from zero, so this is the third message. Its subject must then be the heading of the
  // opened one.
  const subject = page.locator('.message-row .row-subject').nth(2)
  await click(subject)
  await expect(page.locator('article h2').first()).toHaveText(await subject.innerText())
  await click(button(page, 'Unread'))
  await expect(button(page, 'Unread')).toHaveAttribute('aria-pressed', 'true')
})

test('selecting text past the edge of a message does not close it', async ({ page }) => {
  await page.locator('.message-row').first().click()
  const subject = page.locator('.reader-scroll h2').first()
  const { x, y, height } = await stableBox(subject)
  const middle = y + height / 2
  await page.mouse.move(x + 80, middle)
  await page.mouse.down()
  // Starts on the subject and ends 100 pixels left of it. When press and release are on different
  // elements, browsers send the click to an ancestor of both, which looks like a click beside the
  // message.
  await page.mouse.move(x - 100, middle, { steps: 5 })
  await page.mouse.up()
  await expect(subject).toBeVisible()
  // A true click beside the message does close it, so the check above didn't pass merely because
  // nothing there reacts.
  await page.locator('.mail-list').click({ position: { x: 2, y: 2 } })
  await expect(subject).toBeHidden()
})

test('a key that is pressed twice or held does nothing where the focus has moved', async ({ page }) => {
  const dialog = page.getByRole('dialog')
  // Pressing a key that is already down counts as a repeat in Playwright. If the key was up, the
  // first of the three is a fresh press and the other two are repeats.
  const hold = async (key: string) => {
    for (let repeats = 0; repeats < 3; repeats++) await page.keyboard.down(key)
    await page.keyboard.up(key)
  }
  await page.locator('.message-row').first().click()
  await expect(button(page, 'Reply')).toBeEnabled()
  // The key stays down while the composer opens, so the three presses in "hold" below are repeats
  // that arrive in the focused message.
  await page.keyboard.down('r')
  const text = dialog.getByLabel('Message body')
  await expect(text).toBeFocused()
  await hold('r')
  await page.keyboard.type('Yes')
  // Any repeated "r" that had been accepted would stand before "Yes", and the pattern would not
  // match at its start.
  await expect(text).toContainText(/^Yes/)
  await page.keyboard.press('Escape')
  await expect(dialog).toBeHidden()

  await button(page, 'Settings').click()
  await page.getByRole('button', { name: 'Folders & tags' }).click()
  await button(page, 'Manage folders').click()
  await expect(dialog).toHaveCount(2)
  // Two dialogs are open. The first press closes the upper one, and the repeats must not go on to
  // close the settings.
  await hold('Escape')
  await expect(dialog).toHaveCount(1)
  await button(page, 'Close settings').click()

  await button(page, 'Contacts').click()
  await button(page, 'New Contact').click()
  await dialog.getByLabel('Contact display name').fill('Renate')
  const addPhone = dialog.getByRole('button', { name: 'Add another phone' })
  await addPhone.focus()
  await page.keyboard.press('Enter')
  // The first Enter adds a phone and moves the focus into its field. This one arrives there, where
  // Enter would otherwise save the contact and close the form.
  await page.keyboard.press('Enter')
  await expect(dialog.getByLabel('Contact phone 2')).toBeFocused()
  await addPhone.focus()
  await hold('Enter')
  await expect(dialog.getByLabel('Contact phone 3')).toBeFocused()
  // Chromium sends this when Enter chooses one of the suggested types.
  const type = dialog.getByLabel('Phone label 1')
  await type.focus()
  await type.evaluate((field) => field.dispatchEvent(new Event('keydown', { bubbles: true })))
  await page.keyboard.press('Enter')
  // Firefox sends only this.
  await page.waitForTimeout(400)
  await type.dispatchEvent('keyup', { key: 'Enter', code: 'Enter' })
  await page.keyboard.press('Enter')
  // Safari sends both.
  await page.waitForTimeout(400)
  await type.dispatchEvent('keydown', { key: 'Enter', code: 'Enter' })
  await type.dispatchEvent('input')
  await page.keyboard.press('Enter')
  // Otherwise, the contact would be saved.
  await expect(dialog.getByRole('button', { name: 'Save contact' })).toBeEnabled()
})

test('guests are added with one or two quick presses of Enter in between, and none after the last', async ({
  page,
}) => {
  await button(page, 'Calendar').click()
  await button(page, 'New Event').click()
  await button(page, 'Add person').click()
  for (const name of ['ann', 'ben', 'cleo']) {
    await page.keyboard.type(`${name}@tavro.test`)
    await page.keyboard.press('Enter')
    // Gives "ann" one Enter and the other two names a quick second one. With three fields in the
    // end and "cleo" in the third, the extra presses have neither put an empty field between the
    // names nor left one behind the last.
    if (name !== 'ann') await page.keyboard.press('Enter')
  }
  await expect(page.getByLabel(/^Guest email/)).toHaveCount(3)
  await expect(page.getByLabel('Guest email 3')).toHaveValue('cleo@tavro.test')
})

test('Enter that is pressed twice in the calendar of a date does not save the event', async ({ page }) => {
  await button(page, 'Calendar').click()
  await button(page, 'New Event').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Event title').fill('Dentist')
  const start = dialog.getByLabel('Event starts')
  await start.focus()
  // The calendar gets the first Enter.
  await start.dispatchEvent('change')
  await page.keyboard.press('Enter')
  await page.waitForTimeout(400)
  // The button would also be enabled in the instant before a wrongly saved event closes the form.
  // The pause above gives that time to happen.
  await expect(dialog.getByRole('button', { name: 'Save event' })).toBeEnabled()
  // If the selected day is confirmed, the calendar only closes.
  await start.evaluate((field) =>
    field.dispatchEvent(new AnimationEvent('animationcancel', { animationName: 'browser-popup' })),
  )
  await page.keyboard.press('Enter')
  await page.waitForTimeout(400)
  await expect(dialog.getByRole('button', { name: 'Save event' })).toBeEnabled()
  // Nothing from the calendar came right before this Enter, so it has to save. It shows that the
  // earlier ones were ignored only because of the events sent before them.
  await page.keyboard.press('Enter')
  await expect(dialog).toBeHidden()
})

test('the mouse wheel scrolls the event editor and changes no number', async ({ page }) => {
  await button(page, 'Calendar').click()
  await button(page, 'New Event').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Event repeat').selectOption('weekly')
  const interval = dialog.getByLabel('Repeat interval')
  await interval.click()
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.type('2')
  // The click has left the mouse over the focused number field, where browsers may change the
  // number when the wheel turns. Giving up the focus lets the form scroll and keeps the 2.
  await page.mouse.wheel(0, 100)
  await expect(interval).not.toBeFocused()
  await expect(interval).toHaveValue('2')
})

test('a typed time is accepted for a scheduled message and for an automatic reply', async ({ page }) => {
  await button(page, 'Compose new message').click()
  await page.getByLabel('Delivery', { exact: true }).selectOption('Send later')
  await page.getByLabel('Send at').focus()
  // Typed without separators, as the parts of the field take it: 01 for the month, 02 for the day,
  // 2027, then 08, 15 and AM. This order needs a locale that puts the month first.
  await page.keyboard.type('010220270815AM')
  await expect(page.getByLabel('Send at')).toHaveValue('2027-01-02T08:15')
  await page.reload()

  await button(page, 'Settings').click()
  await page.getByRole('button', { name: 'Rules & replies' }).click()
  await page.getByRole('button', { name: 'Set up' }).click()
  await page.getByLabel('Automatic reply start').focus()
  await page.keyboard.type('010220270815AM')
  await button(page, 'Save changes').click()
  await expect(page.getByText('Automatic reply settings saved.')).toBeVisible()
})

test('all formatting stays in sight while the page is enlarged, and does not hide the caret', async ({ page }) => {
  await button(page, 'Compose new message').click()
  await button(page, 'Formatting').click()
  await expect(page.getByLabel('Message body')).toBeFocused()
  await page.setViewportSize({ width: 860, height: 500 })
  await page.keyboard.type('Pond\n'.repeat(20))
  await button(page, 'More formatting').click()
  for (let line = 0; line < 15; line++) await page.keyboard.press('ArrowUp')
  const tools = (await page.locator('.rich-text-tools').boundingBox())!
  const caretTop = await page.evaluate(() => getSelection()!.getRangeAt(0).getBoundingClientRect().top)
  expect(tools.y).toBeGreaterThanOrEqual(0)
  // The caret must be below the lower edge of the tools, not just inside the window, because the
  // tools stay in sight above the text.
  expect(caretTop).toBeGreaterThan(tools.y + tools.height)
})

test('a form in a low window does not scroll the page behind it', async ({ page }) => {
  await narrowWindow(page, { width: 390, height: 290 })
  await button(page, 'Compose new message').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Subject').hover()
  // With the form already at its end, the wheel has nothing left to scroll in it. Browsers then
  // pass the movement on to the page behind unless they are told not to.
  await dialog.evaluate((element) => element.scrollTo({ top: element.scrollHeight, behavior: 'instant' }))
  await page.mouse.wheel(0, 200)
  // Scrolling by wheel takes effect a little later. Without the pause, the position would be read
  // while it is still 0 in any case.
  await page.waitForTimeout(300)
  expect(await page.evaluate(() => scrollY)).toBe(0)
})

test('notices can be read, and folders and settings opened, when the page is enlarged to 400 percent', async ({
  page,
}) => {
  await narrowWindow(page, { width: 480, height: 235 })
  await page.locator('.row-star').first().click()
  await page.evaluate(() => scrollTo(0, 0))
  // The footer of the list, where the notice has no background, is below the window.
  await expect(page.locator('.toast', { hasText: 'Undo' })).not.toHaveAttribute('data-dock', 'strip')
  await page.getByRole('button', { name: 'Show mailbox navigation' }).click()
  await button(page, 'Drafts').click()
  await expect(page.getByRole('heading', { name: 'Drafts' })).toBeVisible()
  await page.getByRole('button', { name: 'Show mailbox navigation' }).click()
  await button(page, 'Settings').click()
  await expect(page.getByRole('dialog', { name: 'Settings' })).toBeVisible()
})

test.describe('on a phone with enlarged text', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 313, height: 574 } })

  test("swiping over the month leads to the selected day's events", async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, 'Month').tap()
    await page.locator('.month-weeks').hover()
    await page.mouse.wheel(0, 200)
    // A ratio of 1 requires the whole header to be in view, not just its edge.
    await expect(page.locator('.month-layout .day-card > header')).toBeInViewport({ ratio: 1 })
  })

  test('a photo can be added to a contact without searching for the button', async ({ page }) => {
    await button(page, 'Contacts').last().tap()
    await page.locator('.contact-row').first().tap()
    await button(page, 'Edit contact').tap()
    await button(page, 'Change photo').tap()
    await expect(button(page, 'Add photo')).toBeInViewport({ ratio: 1 })
  })
})

test.describe('on a phone in Portugal', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 360, height: 640 }, locale: 'pt-PT' })

  test('the names of the weekdays fit next to each other in the month', async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, 'Month').tap()
    // One letter for each day from domingo to sábado, so the week begins on Sunday here. Longer
    // names would not fit into seven columns of this width.
    await expect(page.locator('.month-weekdays')).toHaveText('DSTQQSS')
  })

  test('the arrows of the month stay under the finger', async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, 'Month').tap()
    const next = page.getByRole('button', { name: 'Next month' })
    const { x, y, width, height } = await stableBox(next)
    // Taps twelve times at a point that was measured once. If a longer month name moved the arrow,
    // a tap would miss it and the last month would be wrong.
    for (let month = 1; month <= 12; month++) await page.touchscreen.tap(x + width / 2, y + height / 2)
    // Twelve months on is the same month of the next year. The 5th exists in each month, while
    // today's date may not: 29 February, one year later, would become 1 March.
    const lastMonth = new Date(new Date().getFullYear() + 1, new Date().getMonth(), 5)
    const title = lastMonth.toLocaleDateString('pt-PT', { month: 'long', year: 'numeric' })
    await expect(page.getByRole('heading', { name: title })).toBeVisible()
  })
})

test.describe('on a phone in Germany', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 360, height: 640 }, locale: 'de-DE' })

  test('each hour of a day is on one line', async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, '3-day').tap()
    const hour = page.getByText('08 Uhr', { exact: true })
    await expect(hour).toBeAttached()
    // A range over text has one rectangle for each line it covers, so a break between "08" and
    // "Uhr" would give 2.
    const lineCount = await hour.evaluate((element) => {
      const range = document.createRange()
      range.selectNodeContents(element)
      return range.getClientRects().length
    })
    expect(lineCount).toBe(1)
  })
})

test.describe('on a phone', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 390, height: 844 } })

  test('Enter shows the results of a search, and Back returns to the folder', async ({ page }) => {
    const search = page.getByLabel('Search all mail')
    await search.tap()
    // Keyboards of phones don't finish the last word before Enter.
    const devTools = await page.context().newCDPSession(page)
    // Puts the eight letters of "planting" into the field as an unfinished word, with the caret
    // behind the last one. The Enter that follows comes while the word is still being composed.
    await devTools.send('Input.imeSetComposition', { text: 'planting', selectionStart: 8, selectionEnd: 8 })
    await page.keyboard.press('Enter')
    await expect(search).not.toBeFocused()
    await expect(page).toHaveTitle(/^Search/)
    await page.locator('.message-row').first().tap()
    await expect(page.locator('.reader-scroll')).toBeFocused()
    await expect(page.locator('.reader-scroll:focus-visible')).toHaveCount(0)
    await expect(page.locator('.message-row').first()).toBeHidden()
    // The first step back leads from the message to the results, and the next one to the inbox,
    // where the search field must be empty again.
    await page.goBack()
    await expect(page.locator('.message-row').first()).toBeVisible()
    await expect(page).toHaveTitle(/^Search/)
    await page.goBack()
    await expect(page).toHaveTitle(/^Inbox/)
    await expect(search).toHaveValue('')
  })

  test('the menu of a message stays open when it takes the focus and the keyboard disappears', async ({ page }) => {
    await page.getByLabel('Search all mail').tap()
    // Emulated phones show no keyboard, so a lower window plays its part here and in the tests
    // below. Restoring the height stands for the keyboard disappearing, and that resize must not
    // close the menu.
    await page.setViewportSize({ width: 390, height: 500 })
    await page.locator('.message-row').first().click({ button: 'right' })
    await expect(page.getByRole('menuitem').first()).toBeFocused()
    await page.setViewportSize({ width: 390, height: 844 })
    await page.getByRole('menuitem', { name: /^(Star message|Remove star)$/ }).tap()
    await expect(page.getByRole('menu')).toBeHidden()
  })

  test('a tap beside the menu of a message closes the menu, but opens no link there', async ({
    page,
    sampleServer,
  }) => {
    // Each link is 15 lines high, so there is a large area to tap beside the menu. The reserved
    // ending .invalid never leads to a real site, but the attempt still causes a request that can
    // be observed.
    const links = ['boats', 'oars'].map((name) => `<a href="https://${name}.invalid/">${'Offers<br>'.repeat(15)}</a>`)
    const source = messageSource(1, 'Offers', 'Content-Type: text/html\r\n').replace('\nHello', `\n${links.join('')}`)
    await sampleServer.deliver('mira@tavro.test', source)
    await page.locator('.message-row', { hasText: 'Offers' }).tap()
    await button(page, 'More message actions').tap()
    // Registered before the first tap, and it settles with the first matching request. If the tap
    // that closes the menu also opened a link, the address found here would be the one with
    // "boats".
    const opened = page.context().waitForEvent('request', (request) => request.url().includes('.invalid'))
    await page.frameLocator('.email-frame-shell > iframe').getByRole('link').first().tap()
    await expect(page.locator('.popover')).toBeHidden()
    await page.frameLocator('.email-frame-shell > iframe').getByRole('link').last().tap()
    expect((await opened).url()).toBe('https://oars.invalid/')
  })

  test('the calendar says that a search or a filter hides events, and Back ends the search', async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, 'Show calendar navigation').tap()
    await page.getByLabel('Search events').tap()
    await page.keyboard.type('boat')
    await button(page, 'Close navigation').tap()
    const notice = page.getByText('Only matches of “boat” are shown.')
    await expect(notice).toBeVisible()
    // Going back has to clear the search without leaving the calendar, because the next step uses
    // the calendar's navigation again.
    await page.goBack()
    await expect(notice).toBeHidden()
    await button(page, 'Show calendar navigation').tap()
    await page.getByLabel('Calendar filter').selectOption({ index: 1 })
    await button(page, 'Close navigation').tap()
    await button(page, 'Show all').tap()
    await expect(button(page, 'Show all')).toBeHidden()
  })

  test('a form stays where it is when the keyboard disappears', async ({ page }) => {
    await button(page, 'Calendar').last().tap()
    await button(page, 'New Event').tap()
    await page.setViewportSize({ width: 390, height: 400 })
    const field = page.getByLabel('Event description')
    await field.tap()
    await page.setViewportSize({ width: 390, height: 844 })
    await expect(field).toBeInViewport()
  })

  test('another recipient is added behind those that fill the field', async ({ page }) => {
    await button(page, 'Compose new message').tap()
    const recipients = page.getByLabel('Recipient', { exact: true })
    const addresses = 'cleo.far.away@fernhill.example, dora.far.away@fernhill.example'
    await recipients.fill(addresses)
    // Takes the focus away, so that the next tap enters the field anew. That tap hits the middle
    // of the long text, where a browser would normally put the caret.
    await page.getByLabel('Subject', { exact: true }).tap()
    await recipients.tap()
    await page.keyboard.type('jonas')
    // The name must stand at the very end, behind a comma that was not typed.
    await expect(recipients).toHaveValue(`${addresses}, jonas`)
  })

  test('"Reply" above the keyboard continues the quick reply', async ({ page }) => {
    await page.getByText('Re: Willow Park: planting plan').first().tap()
    await page.getByLabel(/^Quick reply to/).tap()
    await page.setViewportSize({ width: 390, height: 400 })
    await page.keyboard.type('The ladder is too short.')
    await expect(page.getByRole('group', { name: 'Quick reply' }).getByText('Send', { exact: true })).toBeInViewport()
    await button(page, 'Reply').last().tap()
    await expect(page.getByLabel('Message body')).toHaveValue(/^The ladder is too short\.\n/)
  })

  test('the keyboard stays closed after a quick reply was sent', async ({ page }) => {
    await page.getByText('Re: Willow Park: planting plan').first().tap()
    await button(page, 'Reply').last().tap()
    // Sets the time for undoing in the composer and then closes it. The quick reply sent below
    // uses this setting, and its "Undo send" button is the sign that sending has begun before the
    // focus is checked.
    await page.getByLabel('Undo send').selectOption('10 seconds')
    await button(page, 'Close composer').tap()
    const field = page.getByLabel(/^Quick reply to/)
    await field.tap()
    await page.keyboard.type('Yes')
    await page.getByRole('group', { name: 'Quick reply' }).getByText('Send', { exact: true }).tap()
    await expect(button(page, 'Undo send')).toBeVisible()
    await expect(field).not.toBeFocused()
  })

  test('a quick reply is saved in Drafts when the page is hidden, even if another message is open by then', async ({
    page,
    sampleServer,
  }) => {
    await page.getByText('Re: Willow Park: planting plan').first().tap()
    await page.getByLabel(/^Quick reply to/).tap()
    await page.keyboard.type('The ladder is too short.')
    await page.goBack()
    await page.locator('.message-row').first().tap()
    // The other message has an empty field of its own, so the text that was typed is no longer on
    // the screen when it has to be saved.
    await expect(page.getByLabel(/^Quick reply to/)).toHaveValue('')
    await page.evaluate(() => {
      // Playwright doesn't really hide the page. An own property on the document covers the
      // built-in one, and the event has to be sent by hand after it, so that listeners already
      // read the new value.
      Object.defineProperty(document, 'hidden', { value: true })
      document.dispatchEvent(new Event('visibilitychange'))
    })
    // Saving goes through the server and takes a moment, so the folder is read again until the
    // text is in it.
    await expect
      .poll(async () => String(await sampleServer.messagesIn('mira@tavro.test', 'Drafts')))
      .toContain('The ladder is too short.')
  })

  test("selected text has the browser's own menu, which can extend the selection", async ({ page, sampleServer }) => {
    await sampleServer.deliver('mira@tavro.test', messageSource(1, 'Held', 'Content-Type: text/html\r\n'))
    await page.getByText('Held').tap()
    const frame = page.locator('iframe')
    const { x, y } = await stableBox(frame.contentFrame().getByText('Hello'))
    // Starts listening before the finger goes down and is awaited afterwards. The result false
    // means that no earlier listener has suppressed the browser's menu.
    const isPrevented = frame.evaluate(
      (element: HTMLIFrameElement) =>
        new Promise((resolve) => {
          // The last listener to be called.
          element.contentWindow!.addEventListener('contextmenu', (event) => resolve(event.defaultPrevented))
        }),
    )
    await holdFinger(page, x + 10, y + 10)
    expect(await isPrevented).toBe(false)
  })

  test('holding the name of a folder offers to rename it, not to copy a word', async ({ page }) => {
    await button(page, 'Show mailbox navigation').tap()
    const folder = page.getByRole('dialog').getByText('Travel', { exact: true })
    // Waits until it can be touched.
    await folder.tap({ trial: true })
    const { x, y } = await stableBox(folder)
    await holdFinger(page, x + 10, y + 10)
    await expect(page.getByRole('menuitem', { name: 'Rename' })).toBeVisible()
  })

  test('a second tap on "Reply" cannot send the message', async ({ page }) => {
    await page.getByText('Re: Willow Park: planting plan').first().tap()
    // Keeps the composer as it is right after opening.
    await page.evaluate(() => {
      const style = new CSSStyleSheet()
      style.replaceSync('dialog { animation-play-state: paused !important }')
      document.adoptedStyleSheets = [style]
    })
    const reply = button(page, 'Reply').last()
    const { x, y } = await stableBox(reply)
    await reply.tap()
    await expect(page.getByRole('dialog')).toBeVisible()
    // Finds what a second tap would hit, 20 pixels inside the corner where "Reply" was. Elements
    // that ignore the pointer are skipped by elementFromPoint, and the result is undefined if no
    // button is there.
    const buttonThere = () =>
      page.evaluate(([x, y]) => document.elementFromPoint(x!, y!)?.closest('button')?.textContent, [x + 20, y + 20])
    expect(await buttonThere()).toBeUndefined()
    await page.evaluate(() => {
      document.adoptedStyleSheets = []
    })
    // Once the animation runs, "Send" is at exactly this place. So the point was well chosen, and
    // it was only the first moment that protected the message.
    await expect.poll(buttonThere).toBe('Send')
  })

  test('what a dialog has covered ignores a second tap', async ({ page }) => {
    await button(page, 'Show mailbox navigation').tap()
    await button(page, 'Settings').tap()
    await page.getByRole('button', { name: 'Folders & tags' }).tap()
    await button(page, 'Manage folders').tap()
    const done = page.getByRole('dialog', { name: 'Folders & labels' }).getByRole('button', { name: 'Done' })
    await expect(done).toBeVisible()
    // Keeps everything as it is right after the dialog has closed.
    await page.evaluate(() => {
      const style = new CSSStyleSheet()
      style.replaceSync('dialog, #root { animation-play-state: paused !important }')
      document.adoptedStyleSheets = [style]
    })
    await done.press('Enter')
    await expect(done).toBeHidden()
    // Settings come into view again when the upper dialog closes, and a second tap meant for
    // "Done" would land there.
    await expect(page.getByRole('dialog', { name: 'Settings' })).toHaveCSS('pointer-events', 'none')
    // The two presses close what still lies over the page. Then the page itself is the part that
    // was just uncovered, and it must ignore the pointer as well.
    await page.keyboard.press('Escape', HUMAN_PRESS)
    await page.keyboard.press('Escape', HUMAN_PRESS)
    await expect(page.locator('#root')).toHaveCSS('pointer-events', 'none')
  })

  test('a second tap on "Delete contact" does not confirm it', async ({ page }) => {
    await button(page, 'Contacts').last().tap()
    await page.locator('.contact-row').first().tap()
    await button(page, 'Edit contact').tap()
    // Keeps the question as it is right after it has appeared.
    await page.addStyleTag({ content: '.confirmation > button { animation-play-state: paused !important }' })
    await button(page, 'Delete contact').tap()
    // Checks the state that a second tap would meet, without having to be as fast as a finger.
    await expect(button(page, 'Delete contact permanently')).toHaveCSS('pointer-events', 'none')
  })

  test('a second tap on "Archive" does not undo it', async ({ page }) => {
    // Keeps "Undo" as it is right after it has appeared.
    const style = await page.addStyleTag({ content: '.toast > button { animation-play-state: paused !important }' })
    await page
      .getByRole('checkbox', { name: /^Select message from/ })
      .first()
      .tap()
    await button(page, 'Archive selected').tap()
    await expect(button(page, 'Undo')).toBeEnabled()
    await expect(button(page, 'Undo')).toHaveCSS('pointer-events', 'none')
    // Lets the paused animation run, after which "Undo" must accept a tap. This shows that the
    // button is blocked only for a moment.
    await style.evaluate((element) => (element as Element).remove())
    await button(page, 'Undo').tap()
    await expect(page.getByText('Undone.')).toBeVisible()
  })

  test('the first message has no outline after a tap', async ({ page }) => {
    await page.reload()
    await expect(page.locator('.message-row').first()).toBeFocused()
    await page.locator('.message-row').first().tap()
    await expect(page.locator('.reader-scroll')).toBeFocused()
    await expect(page.locator('.reader-scroll:focus-visible')).toHaveCount(0)

    await page.getByLabel(/^Quick reply to/).tap()
    // After typing, browsers tend to treat the next focus as one set by keyboard and draw an
    // outline. The second round checks that a tap still shows none.
    await page.keyboard.type('Yes')
    await page.goBack()
    await page.locator('.message-row').first().tap()
    await expect(page.locator('.reader-scroll')).toBeFocused()
    await expect(page.locator('.reader-scroll:focus-visible')).toHaveCount(0)
  })

  test('the buttons of an error leave enough space for its text', async ({ page }) => {
    await page.getByText('Re: Willow Park: planting plan').first().tap()
    // Goes offline only after the message has loaded, so that moving it is the step that fails.
    await page.context().setOffline(true)
    await button(page, 'Move to Trash').tap()
    const text = page.getByRole('alert').getByText('Tavro could not connect.')
    expect((await text.boundingBox())!.width).toBeGreaterThan(300)
  })

  test('text that can be edited is large enough not to be zoomed', async ({ page }) => {
    const fontSize = (field: Locator) => field.evaluate((element) => parseFloat(getComputedStyle(element).fontSize))
    await button(page, 'Compose new message').tap()
    for (const name of ['Subject', 'Message body'])
      expect(await fontSize(page.getByLabel(name, { exact: true }))).toBeGreaterThanOrEqual(16)
    await page.getByRole('button', { name: 'Formatting' }).tap()
    // The formatted message is measured separately, since it doesn't have to share the styles of
    // the plain field.
    expect(await fontSize(page.getByRole('textbox', { name: 'Message body' }))).toBeGreaterThanOrEqual(16)
  })
})

test.describe('with a touch screen and a keyboard', () => {
  test.use({ hasTouch: true })

  test('Ctrl+A selects what a field contains, and typing replaces it', async ({ page }) => {
    await button(page, 'Calendar').click()
    await button(page, 'New Event').click()
    await page.getByLabel('Event repeat').selectOption('Weekly')
    const interval = page.getByLabel('Repeat interval')
    await interval.tap()
    await page.keyboard.press('Control+a')
    // Replaces the old number only if it was selected. Otherwise its digits would remain beside
    // the 2.
    await page.keyboard.type('2')
    await expect(interval).toHaveValue('2')
  })
})
