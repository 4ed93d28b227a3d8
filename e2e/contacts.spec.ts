/*
 * Drives the contacts of the mail app in a browser: recipient fields, the contact list and editor,
 * groups, import and export, sharing, bulk changes and merging. Each test starts signed in as the
 * same user and goes through the interface the way a person does, finding buttons and fields
 * mainly by role and label, so a changed label or lost accessible name fails too. Where a failure
 * or a slow connection matters, a route handler aborts, delays or replaces a request, and it has
 * to be registered before the step that sends that request. The tests rely on sample data, such as
 * Maja Sandell, two contacts found by "haddad", and more than 200 rows in the list.
 */
import { readFileSync } from 'node:fs'
import { expect, type Route } from '@playwright/test'
import { loseResponse, narrowWindow, pressEnter, signIn, tavroResponse, test } from './page.ts'

// Runs before each test, also in the block with a session directory below. Route handlers that a
// test registers therefore don't affect the first page load or this sign-in.
test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
})

test('after a message to a contact was undone and closed, the keyboard continues at the contact', async ({ page }) => {
  // Role names match as substrings and ignore case unless exact is set, and a click on a locator
  // with several matches throws. In the contacts, "Refresh contacts" and "Select contacts" would
  // match as well.
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.locator('.contact-row', { hasText: 'Maja Sandell' }).click()
  const write = page.getByRole('button', { name: 'Write email' })
  // The click waits until the button can receive it. The limit makes a covered or disabled button
  // fail here after five seconds, instead of using up the time of the whole test.
  await write.click({ timeout: 5000 })
  await page.getByRole('textbox', { name: 'Subject', exact: true }).fill('Ladder')
  await page.getByLabel('Message body').fill('Long or short?')
  // The delay has to outlast the steps up to the undo, because the button that stops the sending
  // is needed while the message is still held back.
  await page.getByLabel('Undo send').selectOption('30 seconds')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await pressEnter(page.getByRole('button', { name: 'Undo send' }))
  await expect(page.getByText('Sending undone.')).toBeVisible()
  await page.keyboard.press('Escape')
  // A locator is looked up again at each use, so this also works if the button was rendered anew
  // while the message was open.
  await expect(write).toBeFocused()
})

test('Escape returns from a contact to its row', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  const row = page.locator('.contact-row', { hasText: 'Maja Sandell' })
  // press focuses the row before it sends the key. That makes the row the place to which Escape
  // has to return below.
  await row.press('Enter')
  await expect(page.getByRole('heading', { name: 'Maja Sandell' })).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(row).toBeFocused()
})

test('suggests people and groups after three characters, and adds only group members who are not addressed yet', async ({
  page,
}) => {
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const to = page.getByRole('combobox', { name: 'Recipient' })
  // Cc gets Jonas with a display name and a local part in capitals. The group review below has to
  // recognise him in spite of both, and across fields, to exclude one member and offer the other
  // two.
  await page.getByRole('combobox', { name: 'Cc', exact: true }).fill('Jonas <JONAS@tavro.test>')
  await to.pressSequentially('astr')
  // With an array, toContainText accepts further options besides the one with this text.
  await expect(page.getByRole('option')).toContainText(['Astrid'])
  await to.fill('')
  await to.pressSequentially('fami')
  await page.getByRole('option', { name: 'Family Contact group' }).click()
  const review = page.getByRole('dialog', { name: 'Review group recipients' })
  // Cancelling must neither add anyone nor use up the suggestion, because the next step clicks the
  // same option again.
  await review.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('option', { name: 'Family Contact group' }).click()
  await expect(review).toContainText('1 already-addressed or duplicate recipient was excluded.')
  await review.getByRole('button', { name: 'Add 2 to To' }).click()
  // The two members replace the typed "fami": the pattern has room for two addresses, each
  // followed by a comma and a space, and for nothing before them. The separator at the end lets
  // the next name be typed right away.
  await expect(to).toHaveValue(/^\S+@\S+, \S+@\S+, $/)
  await expect(to).toBeFocused()

  // Typing part of a name selects the first suggestion, but a complete address doesn't.
  await page.keyboard.type('sam')
  await expect(page.getByRole('listbox').getByRole('option').first()).toHaveAttribute('aria-selected', 'true')
  await page.keyboard.press('Enter')
  // Enter replaces just the typed "sam" with a whole address and leaves the earlier recipients in
  // front of it. Case is ignored because the address may be written with capitals.
  await expect(to).toHaveValue(/, sam\S*@\S+, $/i)
  await to.fill('')
  // Shift+Tab only leaves the field, but Tab selects the suggestion first.
  await page.keyboard.type('sam')
  // The suggestion has to be there before the key is pressed. Otherwise, the field would keep
  // "sam" simply because there was nothing to select yet.
  await expect(page.getByRole('listbox').getByRole('option').first()).toBeVisible()
  await page.keyboard.press('Shift+Tab')
  await expect(to).not.toBeFocused()
  await expect(to).toHaveValue('sam')
  await to.fill('')
  await page.keyboard.type('sam')
  await expect(page.getByRole('listbox').getByRole('option').first()).toBeVisible()
  // The first Tab takes the suggestion and stays in the field, which now holds that address alone.
  // The second one moves on to Cc.
  await page.keyboard.press('Tab')
  await expect(to).toHaveValue(/^sam\S*@\S+, $/i)
  await page.keyboard.press('Tab')
  await expect(page.getByRole('combobox', { name: 'Cc', exact: true })).toBeFocused()
  // fill also brings the focus back from Cc. The typing below needs that, because keyboard.type
  // sends its keys to whatever has the focus.
  await to.fill('')
  // On a slow connection, the first search goes on while people type, instead of starting again after each letter.
  const typed = Promise.withResolvers<void>()
  let searches = 0
  // The first search sees 0 and waits until the whole name is typed; later ones see 1 or more and
  // are aborted. So if the page dropped the first search at the next letter, its replacement would
  // fail and no suggestion could appear.
  await page.route('**/api/contacts?*', async (call) => {
    if (searches++) return call.abort()
    await typed.promise
    await call.continue()
  })
  await page.keyboard.type('astrid')
  typed.resolve()
  await expect(page.getByRole('listbox').getByRole('option').first()).toBeVisible()
  // The counter stays above zero, so this handler would go on aborting the searches of the steps
  // below.
  await page.unrouteAll()
  await to.fill('')
  // The text already has the form of a complete address, although "ple" is still to come. A
  // suggestion may be offered for it, but must not be selected.
  await page.keyboard.type('samira@fernhill.exam')
  await expect(page.getByRole('listbox').getByRole('option').first()).toHaveAttribute('aria-selected', 'false')

  // Neither a complete address nor the status blocks the fields below.
  await page.keyboard.type('ple')
  // Playwright clicks when the field itself would receive the click. A list of suggestions still
  // lying over Cc would therefore let this time out.
  await page.getByRole('combobox', { name: 'Cc', exact: true }).click({ timeout: 5000 })
  // The click can put the cursor into the middle of Jonas's address, so End moves it behind the
  // text before the next recipient is typed.
  await page.keyboard.press('End')
  await page.keyboard.type(', nobody')
  await expect(page.getByText('No matching contacts.')).toBeVisible()
  const subject = page.getByRole('textbox', { name: 'Subject', exact: true })
  // The point is close to the top left corner, because something that hangs down from the field
  // above covers that edge first. The middle, where a click goes by default, could still be free.
  await subject.click({ position: { x: 20, y: 8 }, timeout: 5000 })
  await expect(subject).toBeFocused()

  // The next recipient isn't typed into the address that is there.
  await to.fill('sam@fernhill.example')
  // Leaves the field and comes back with a click, which could place the cursor inside the address.
  // What is typed next has to become a recipient of its own all the same.
  await subject.click()
  await to.click()
  await page.keyboard.type('ada@pond.test')
  await page.keyboard.press('Enter')
  // The space after a complete address ends that recipient, so "nobody" becomes a separate entry.
  // The expected value has four entries: the one filled in, the one confirmed with Enter, and
  // these two.
  await page.keyboard.type('ben@pond.test nobody')
  await expect(to).toHaveValue('sam@fernhill.example, ada@pond.test, ben@pond.test, nobody')
})

test('adds any number of people to a new group, however long that takes', async ({ page }) => {
  // If a list hasn't been used for a while, the server rejects the request for its next page.
  const refreshRequired = {
    code: 'REFRESH_REQUIRED',
    message: 'Contacts changed. Refresh this list before continuing.',
  }
  // Stands in for the server with status 409 and the error above, so the test doesn't have to wait
  // until a list really expires.
  const refuse = async (route: Route) => route.fulfill(await tavroResponse(page, 409, refreshRequired))
  // Just the first request for this position is refused. A list that starts again after the error
  // gets its next page from the server.
  await page.route(/api\/contacts\?.*position=25/, refuse, { times: 1 })
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New group' }).click()
  const editor = page.getByRole('dialog')
  const suggestions = editor.getByRole('button', { name: /^Add .* to group$/ })
  // Each search adds 30 people while 20 suggestions are shown, so the list has to be filled up
  // from the server in between. If 20 are still there after 30 were taken, 50 matches were needed,
  // more than the 25 contacts of a first page. Two rounds make 60 members.
  for (const words of ['', 'org']) {
    await editor.getByLabel('Find group members').fill(words)
    // Without the mouse, because the second click of a double click is ignored.
    for (let added = 0; added < 30; added++) await suggestions.first().dispatchEvent('click')
    await expect(suggestions).toHaveCount(20)
  }
  await expect(editor.getByRole('heading', { name: 'Members (60)' })).toBeVisible()
  // Screen readers announce the result of the search.
  await expect(editor.getByText('First 20 matches')).toHaveRole('status')
  // The next suggestion moves under the pointer.
  await suggestions.first().hover()
  // The pointer stays where it is, so each click hits the suggestion that has moved up. The pause
  // keeps the clicks from counting as a double click, whose second half is ignored.
  for (let added = 0; added < 3; added++) {
    await page.mouse.down()
    await page.mouse.up()
    await page.waitForTimeout(1000)
  }
  // Enter goes to whatever has the focus after the last click, so adding a person must not drop
  // the focus. The count is 60 from the searches, 3 from the mouse and 1 from this key, 64 in all.
  await page.keyboard.press('Enter')
  await expect(editor.getByRole('heading', { name: 'Members (64)' })).toBeVisible()
  // Screen readers tell whom the button removes.
  const [name = ''] = await editor.getByRole('listitem').first().allInnerTexts()
  // The name of the button has just a number, so its description has to be the text of the row.
  // Without exact, "Remove member 1" would also match the members 10 to 19.
  await expect(editor.getByRole('button', { name: 'Remove member 1', exact: true })).toHaveAccessibleDescription(name)
})

test('the focus stays at the list when the selection ends', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Select contacts' }).click()
  const list = page.getByRole('region', { name: 'Contact list' })
  // The button has the focus when Enter ends the selection. If it went away without a successor,
  // the focus would fall back to the document, and no row would match :focus.
  await pressEnter(list.getByRole('button', { name: 'Done' }))
  await expect(list.locator('.contact-row:focus')).toBeVisible()
})

test('small phones and tablets show how many contacts are selected', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Select contacts' }).click()
  const count = page.getByText('0 selected')
  for (const width of [360, 820]) {
    await narrowWindow(page, { width, height: 800 })
    // A text that needs more room than its box has a scrollWidth above its clientWidth, for
    // example 80 against 60, and is cut off. Being visible isn't enough, because a shortened text
    // counts as visible too.
    expect(await count.evaluate((element) => element.scrollWidth > element.clientWidth)).toBe(false)
  }
})

test('phones show the whole form of a contact whose name is an address', async ({ page }) => {
  await narrowWindow(page, { width: 360, height: 740 })
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.locator('.contact-row', { hasText: 'Maja Sandell' }).click()
  await page.getByRole('button', { name: 'Edit contact' }).click()
  const form = page.getByRole('dialog', { name: 'Edit contact' }).locator('.dialog-body')
  // The address is one long word without spaces. Such a word can push a layout wider than the
  // phone where an ordinary name would wrap.
  await form.getByLabel('First name').fill('booking.confirmation@notifications.national-railways.example')
  // The difference is the distance the form could be scrolled sideways. With 400 pixels of content
  // in a body of 340, it would be 60.
  expect(await form.evaluate((body) => body.scrollWidth - body.clientWidth)).toBe(0)
})

test('phones move the focus to a new contact', async ({ page }) => {
  await narrowWindow(page, { width: 360, height: 740 })
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New Contact' }).click()
  await page.getByLabel('Contact display name').pressSequentially('Halima Yusuf')
  await page.getByRole('button', { name: 'Save contact' }).click()
  // The heading appears once the contact is saved. The assertion retries, so it also covers the
  // wait for the server.
  await expect(page.getByRole('heading', { name: 'Halima Yusuf' })).toBeFocused()
})

test('phone numbers with Arabic digits can be called and are shown in the right order', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New Contact' }).click()
  await page.getByLabel('Contact display name').pressSequentially('سمير')
  // These are the digits 012 345 in Arabic-Indic form. The link to call has to contain them as
  // ASCII digits without the space, hence tel:012345 below, while the page keeps showing them as
  // typed.
  await page.getByLabel('Contact phone 1').pressSequentially('٠١٢ ٣٤٥')
  await page.getByRole('button', { name: 'Save contact' }).click()
  await expect(page.getByRole('link', { name: 'Call' })).toHaveAttribute('href', 'tel:012345')
  for (const name of ['Contact list', 'Contact information']) {
    // In the Unicode bidirectional algorithm, a space between two groups of Arabic digits runs
    // from right to left, even in a left-to-right paragraph. Unless the page prevents it, the
    // second group is shown left of the first. The digits within a group keep their order, so one
    // digit of each group is enough.
    const number = page.getByRole('region', { name }).getByText('٠١٢ ٣٤٥')
    const positions = await number.evaluate(({ firstChild: text }) =>
      ['٠', '٣'].map((digit) => {
        // Measures a single character. In "٠١٢ ٣٤٥", the second digit is at index 4, so the range
        // goes from 4 to 5 and its box tells where that digit is drawn. This requires that the
        // first child of the element is the text itself.
        const range = new Range()
        range.setStart(text!, text!.nodeValue!.indexOf(digit))
        range.setEnd(text!, range.startOffset + 1)
        return range.getBoundingClientRect().x
      }),
    )
    // A smaller x is further left, so the group typed first has to be drawn first.
    expect(positions[0]).toBeLessThan(positions[1]!)
  }
})

test('a sorted list loads completely and keeps its position', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  const rows = page.locator('.contact-row')
  // Waiting for the first 25 rows makes sure that the list has loaded before it is sorted.
  await expect(rows).toHaveCount(25)
  await page.getByRole('button', { name: 'Sort & filter' }).click()
  await page.getByLabel('Sort contacts').selectOption('Last name A to Z')
  await page.getByLabel('Show alphabetical headings').check()
  await page.getByRole('button', { name: 'Done' }).click()
  await expect(page.getByRole('heading', { name: 'A', exact: true })).toBeVisible()
  // Showing the last row makes the list load more, and rows.last() then means a new row, so each
  // round goes further down. The short interval replaces the growing default pauses, which would
  // add up over this many rounds.
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded()
    expect(await rows.count()).toBeGreaterThan(200)
  }).toPass({ intervals: [20] })
  // A row this far down is out of view at the top of the list, so a list that has lost its
  // position can't pass by chance.
  const row = rows.nth(150)
  await row.click()
  // The expected name is read from the row itself, so the test doesn't depend on who is at this
  // place in the order.
  await expect(page.getByLabel('Contact details').getByRole('heading', { level: 2 })).toHaveText(
    (await row.locator('strong').textContent()) ?? '',
  )
  // The low window makes the details taller than their pane. Without that, there would be nothing
  // to scroll by 60 pixels below.
  await page.setViewportSize({ width: 1440, height: 400 })
  const details = page.getByRole('button', { name: /^Copy .*@/ }).first()
  // The wheel scrolls what is under the pointer, so the pointer has to be over the details rather
  // than the list.
  await details.hover()
  await page.mouse.wheel(0, 60)
  await expect.poll(() => page.locator('.contact-scroller').evaluate((pane) => pane.scrollTop)).toBe(60)
  // Bounding boxes are relative to the window and change with scrolling. One box stands for the
  // list and one for the details, so both positions have to be restored.
  const positions = async () => [await row.boundingBox(), await details.boundingBox()]
  const before = await positions()
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await expect.poll(positions).toEqual(before)
  // The wait starts before the click, because a fast response could otherwise arrive unnoticed.
  // Awaiting it matters as well: right after the click, the old content is still in place, and the
  // comparison would succeed before anything was reloaded.
  const reloaded = page.waitForResponse(/api\/contact-detail/)
  await page.getByRole('button', { name: 'Refresh contacts' }).click()
  await reloaded
  await expect.poll(positions).toEqual(before)
})

test('a new contact is created once if the response is lost, and can be changed, grouped and deleted', async ({
  page,
}) => {
  const details = page.getByLabel('Contact details')
  const editor = page.locator('dialog.contact-editor')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  // Has to be in place before the first save. That request creates the contact, but the editor
  // can't know it and reports a failed connection.
  await loseResponse(page, 'contact-action')
  await page.getByRole('button', { name: 'New Contact' }).click()
  await editor.getByLabel('Contact email 1').fill('zoe@quist.example')
  await expect(editor).toContainText('Enter a name to save.')
  await editor.getByLabel('Contact display name').fill('Zoë Quist')
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(editor.getByRole('alert')).toContainText('could not connect')
  // Other details could not be saved, because the contact already exists.
  await expect(editor.getByLabel('Contact display name')).toBeDisabled()
  // Saving again must be recognised as the same creation. Otherwise, the search below would find
  // two contacts instead of one.
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(details.getByRole('heading', { name: 'Zoë Quist' })).toBeVisible()

  // The search has to ignore case and diacritics, as the contact is called "Zoë Quist".
  await page.getByLabel('Search contacts').fill('zoe quist')
  // For screen readers.
  await expect(page.getByRole('status').filter({ hasText: '1 of 1 contacts' })).toBeVisible()
  await expect(page.locator('.contact-row')).toHaveCount(1)
  await page.locator('.contact-row').click()
  await details.getByRole('button', { name: 'Edit contact' }).click()
  await editor.getByRole('button', { name: 'More details' }).click()
  await editor.getByRole('button', { name: 'Add note' }).click()
  // Leaves the section with the empty note, so the invalid field is out of sight when the contact
  // is saved. The editor has to go back to it by itself.
  await editor.getByRole('button', { name: 'Contact info' }).click()
  await editor.getByRole('button', { name: 'Save contact' }).click()
  // The empty note in the other section is invalid.
  await expect(editor.getByLabel('Contact note 1')).toBeFocused()
  await page.keyboard.type('Plays the flute')
  // Unlike the lost response above, this request doesn't reach the server, so the note about the
  // flute isn't saved. After one use the route is gone, and the save with the harp gets through.
  await page.route('**/api/contact-action?*', (route) => route.abort(), { times: 1 })
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await editor.getByRole('button', { name: 'Discard edits & reload contact' }).click()
  await expect(editor).toContainText('No unsaved changes.')
  await editor.getByRole('button', { name: 'More details' }).click()
  await editor.getByRole('button', { name: 'Add note' }).click()
  // Typed without a click into the field, so adding a note has to move the focus there.
  await page.keyboard.type('Plays the harp')
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(details).toContainText('Plays the harp')
  await expect(details.getByRole('button', { name: 'Edit contact' })).toBeFocused()
  // Enter in the list moves the focus to the contact, even if it is already open.
  await page.locator('.contact-row[aria-current]').press('Enter')
  await expect(details.getByRole('heading', { level: 2 })).toBeFocused()

  await page.getByRole('button', { name: 'New group' }).click()
  // Groups are edited in the same dialog as people, which is why the locator and the label of the
  // name are the same.
  await editor.getByLabel('Contact display name').fill('Harpists')
  await editor.getByLabel('Find group members').fill('quis')
  await editor.getByRole('button', { name: 'Add Zoë Quist to group' }).click()
  await editor.getByRole('button', { name: 'Save group' }).click()
  await expect(details.getByLabel('Group members')).toContainText('Zoë Quist')

  await details.getByRole('button', { name: 'Edit group' }).click()
  await editor.getByRole('button', { name: 'Delete group' }).click()
  await editor.getByRole('button', { name: 'Delete group permanently' }).click()
  await expect(page.getByText('Contact deleted.')).toBeVisible()
  await expect(page.locator('.contact-row', { hasText: 'Harpists' })).toHaveCount(0)
  // The row of the deleted group is gone, so the focus has to move to another row instead of
  // getting lost.
  await expect(page.locator('.contact-row:focus')).toHaveCount(1)
})

test('adds the sender of a message to the contacts once', async ({ page }) => {
  await page.locator('.message-row', { hasText: 'Harbour Street Books' }).first().click()
  const card = page.getByRole('button', { name: 'Contact card of Harbour Street Books' })
  await card.click()
  await page.getByRole('button', { name: 'Add to contacts' }).click()
  const editor = page.getByRole('dialog', { name: 'New contact' })
  // Name and address come from the message, so the contact can be saved without typing.
  await expect(editor.getByLabel('Contact display name')).toHaveValue('Harbour Street Books')
  await expect(editor.getByLabel('Contact email 1')).toHaveValue(/@/)
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(page.getByText('Contact saved.')).toBeVisible()
  const contactsButton = page.getByRole('button', { name: 'Contacts', exact: true }).first()
  await contactsButton.press('Enter')
  await expect(page.getByLabel('Contact details').getByRole('heading', { name: 'Harbour Street Books' })).toBeVisible()
  // Going to the contacts with the button shows the new contact but leaves the focus on the
  // button. Opening the contact from its card, as below, moves the focus to its heading.
  await expect(contactsButton).toBeFocused()
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await card.click()
  // The card now offers to open the contact where it offered to add it before, because the sender
  // is already known.
  await page.getByRole('button', { name: 'Open contact' }).click()
  await expect(page.getByRole('heading', { name: 'Harbour Street Books' })).toBeFocused()
})

test('imports a file into a new address book and exports it, and only deletes empty address books', async ({
  page,
}) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Manage address books' }).click()
  const books = page.getByRole('dialog', { name: 'Address books' })
  await books.getByLabel('Address book name').fill('Harbour')
  await books.getByRole('button', { name: 'Create book' }).click()
  await expect(books.getByText('Address book saved.')).toBeVisible()
  await books.getByRole('button', { name: 'Done' }).click()

  await page.getByRole('button', { name: 'Harbour', exact: true }).click()
  await page.getByRole('button', { name: 'Import / export' }).click()
  const transfer = page.getByRole('dialog', { name: 'Import / export contacts' })
  // X-BOAT is a property outside the standard, and the export below has to contain it again. The
  // empty string at the end leads to a line break after END:VCARD when the lines are joined.
  const card = ['BEGIN:VCARD', 'VERSION:4.0', 'UID:urn:uuid:pilot', 'FN:Pia Pilot', 'X-BOAT:Tern', 'END:VCARD', '']
  // Version 4.0 requires FN, and this card has none. It must not keep the valid card in the same
  // file from being imported.
  const broken = ['BEGIN:VCARD', 'VERSION:4.0', 'END:VCARD', '']
  await transfer.getByLabel('Contact file').setInputFiles({
    name: 'harbour.vcf',
    mimeType: 'text/vcard',
    buffer: Buffer.from([...card, ...broken].join('\r\n')),
  })
  await transfer.getByRole('button', { name: /^Import \d selected/ }).click()
  await expect(transfer.getByLabel('Contact import preview')).toContainText('Imported')
  await expect(transfer.getByRole('button', { name: 'Done' })).toBeFocused()
  // The focus moves to this button when the import ends, so a screen reader reads the result as
  // its description.
  await expect(transfer.getByRole('button', { name: 'Done' })).toHaveAccessibleDescription(/\d imported/)
  await transfer.getByRole('button', { name: 'Done' }).click()
  await expect(page.locator('.contact-row', { hasText: 'Pia Pilot' })).toBeVisible()

  await page.getByRole('button', { name: 'Import / export' }).click()
  await transfer.getByRole('button', { name: 'Export', exact: true }).click()
  // Not awaited here, because the download begins with the next click. Awaiting it first would
  // wait for something that can't happen yet.
  const download = page.waitForEvent('download')
  await transfer.getByRole('button', { name: 'Download contacts' }).click()
  const text = readFileSync(await (await download).path(), 'utf8')
  // Split at the line breaks, so whole lines are compared. Other properties and their order don't
  // matter.
  expect(text.split('\r\n')).toEqual(expect.arrayContaining(['FN:Pia Pilot', 'X-BOAT:Tern']))
  await transfer.getByRole('button', { name: 'Done' }).click()

  await page.getByRole('button', { name: 'Manage address books' }).click()
  await books.getByLabel('Address book to manage').selectOption('Harbour')
  // The book now contains Pia Pilot. The refusal comes after the confirmation, and the dialog has
  // to show it as an alert.
  await books.getByRole('button', { name: 'Delete empty book' }).click()
  await books.getByRole('button', { name: 'Confirm delete book' }).click()
  await expect(books.getByRole('alert').filter({ hasText: 'This address book contains contacts.' })).toBeVisible()
})

test('an import continues in the background, and its dialog returns before a sign-out', async ({ page }) => {
  const release = Promise.withResolvers<void>()
  await page.route('**/api/contact-import-entry?*', async (call) => {
    // Each contact is sent in a request of its own. The first two pass, and the third waits until
    // release is resolved, so the import stands still at "3 of 5" for as long as the test needs.
    if (call.request().postData()?.includes('Crew 3')) await release.promise
    await call.continue()
  })
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Import / export' }).click()
  const transfer = page.getByRole('dialog', { name: 'Import / export contacts' })
  const crew = Array.from({ length: 5 }, (_, index) => `BEGIN:VCARD\nVERSION:4.0\nFN:Crew ${index + 1}\nEND:VCARD\n`)
  const file = { name: 'crew.vcf', mimeType: 'text/vcard', buffer: Buffer.from(crew.join('')) }
  await transfer.getByLabel('Contact file').setInputFiles(file)
  await transfer.getByRole('button', { name: 'Import 5 selected' }).click()
  // Closing the dialog must not stop the import. From here on, the bar shows its progress.
  await page.keyboard.press('Escape')
  await expect(transfer).toBeHidden()

  const bar = page.getByRole('region', { name: 'Contacts imported' })
  await expect(bar).toContainText('Importing 3 of 5: Crew 3')
  await page.locator('.contact-row').first().click()
  await page.getByRole('button', { name: 'Export contact' }).click()
  // The export uses the same dialog while the import is still waiting. Both promises start
  // together, so the download can't begin before something listens for it.
  const [exported] = await Promise.all([
    page.waitForEvent('download'),
    transfer.getByRole('button', { name: 'Download contacts' }).click(),
  ])
  expect(exported.suggestedFilename()).toMatch(/vcf$/)
  await transfer.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.locator('.message-row').first().click()
  await page.getByRole('button', { name: /^Manage account/ }).click()
  // The import isn't finished, so instead of signing out, the app has to bring its dialog back
  // with the reason.
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await expect(transfer.getByRole('alert')).toHaveText('You can leave this mailbox as soon as this is done or stopped.')

  await transfer.getByRole('button', { name: 'Continue in background' }).click()
  await page.keyboard.press('Escape')

  // Lets the third contact go, and the other two follow. The result counts all five, including the
  // two from before the dialog was closed.
  release.resolve()
  await expect(bar).toContainText('5 imported.')
  await bar.getByRole('button', { name: 'Show import' }).click()
  await transfer.getByRole('button', { name: 'Done' }).click()
  await expect(bar).toBeHidden()
})

test('an import continues after the user has signed in again', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Import / export' }).click()
  const transfer = page.getByRole('dialog', { name: 'Import / export contacts' })
  const buffer = Buffer.from('BEGIN:VCARD\nVERSION:4.0\nFN:Pia Pilot\nEND:VCARD\n')
  await transfer.getByLabel('Contact file').setInputFiles({ name: 'crew.vcf', mimeType: 'text/vcard', buffer })
  // Built before the route is registered, so the handler can answer at once. Just the first entry
  // gets this 401; the retry reaches the server.
  const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
  await page.route('**/api/contact-import-entry?*', (call) => call.fulfill(expired), { times: 1 })
  await transfer.getByRole('button', { name: 'Import 1 selected' }).click()
  await signIn(page, 'mira@tavro.test')
  // The file isn't chosen again, so the dialog has to keep it and its selection while the user
  // signs in.
  await transfer.getByRole('button', { name: 'Import / retry selected' }).click()
  await expect(transfer).toContainText('1 imported.')
})

test('shares an address book, renames it, and revokes the access', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Manage address books' }).click()
  const books = page.getByRole('dialog', { name: 'Address books' })
  const sharing = page.getByRole('dialog', { name: 'Address-book sharing' })
  await books.getByLabel('Address book to manage').selectOption('Old phone')
  await books.getByRole('button', { name: 'Manage address-book sharing' }).click()
  await sharing.getByLabel('Find a person or group').fill('jonas')
  await sharing.getByRole('button', { name: 'Search' }).click()
  await sharing.getByRole('button', { name: 'jonas@tavro.test' }).click()
  await sharing.getByRole('button', { name: 'Read and edit' }).click()
  await sharing.getByLabel('Apply these permissions').check()
  await sharing.getByRole('button', { name: 'Save access' }).click()
  // The single choice "Read and edit" stands for two permissions, which are listed one by one
  // after saving.
  await expect(sharing).toContainText('Read contacts, Add and edit contacts')
  await expect(sharing).toContainText('Access updated.')
  await sharing.getByRole('button', { name: 'Close', exact: true }).click()

  // Renames the book while it is shared. The access has to survive that, or there would be nothing
  // to remove afterwards.
  await books.getByLabel('Address book name').fill('Older phone')
  await books.getByRole('button', { name: 'Save name' }).click()
  await expect(books.getByText('Address book saved.')).toBeVisible()
  await books.getByRole('button', { name: 'Manage address-book sharing' }).click()
  await sharing.getByRole('button', { name: 'Remove' }).click()
  await sharing.getByLabel('Remove this direct access').check()
  await sharing.getByRole('button', { name: 'Remove access' }).click()
  await expect(sharing).toContainText('No direct shares.')
})

test('adds a category to several contacts, and finds related mail and events', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByLabel('Search contacts').fill('haddad')
  // "Select loaded" takes the rows that are there at that moment. Without waiting for the two
  // matches, it could select rows from before the search.
  await expect(page.locator('.contact-row')).toHaveCount(2)
  await page.getByRole('button', { name: 'Select contacts' }).click()
  await page.getByRole('button', { name: 'Select loaded' }).click()
  await page.getByRole('button', { name: 'Change selected' }).click()
  const bulk = page.getByRole('dialog', { name: 'Selected contacts' })
  await bulk.getByLabel('Bulk category').fill('Planting')
  await bulk.getByRole('button', { name: 'Review changes' }).click()
  await bulk.getByRole('button', { name: 'Apply to 2 contacts' }).click()
  await expect(bulk).toContainText('0 remaining / 2 confirmed')
  await bulk.getByRole('button', { name: 'Close', exact: true }).click()

  const row = page.locator('.contact-row').first()
  await row.click()
  await expect(page.getByLabel('Personal details')).toContainText('Planting')
  await row.click({ button: 'right' })
  // The first attempt fails, so that "Try again" appears. The second one gets through because the
  // route is used up.
  await page.route('**/api/contact-related-mail?*', (route) => route.abort(), { times: 1 })
  await page.getByRole('menuitem', { name: 'Related mail' }).click()
  await page.getByRole('dialog', { name: 'Related mail' }).getByRole('button', { name: 'Try again' }).click()
  await page
    .getByRole('dialog', { name: 'Related mail' })
    .getByRole('button', { name: /Willow Park/ })
    .first()
    .click()
  await expect(page.getByLabel('Reading pane').getByRole('heading', { name: /Willow Park/ })).toBeVisible()

  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  // The sample events are in this week, and only future ones are listed.
  const { dayOfWeek } = Temporal.Now.plainDateISO('UTC')
  // Sets the clock of the page to Monday of this week at the current time. On a Thursday,
  // dayOfWeek is 4, so it goes back 3 days; on a Monday, it goes back 0. Events of the whole week
  // are then still ahead, whatever day the test runs.
  await page.clock.setFixedTime(Date.now() - (dayOfWeek - 1) * 86_400_000)
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Related events' }).click()
  const events = page.getByRole('dialog', { name: 'Related events' })
  await expect(events).toContainText('Next 30 days')
  await events.getByRole('button', { name: /^Council: Willow Park/ }).click()
  await expect(page.getByRole('dialog', { name: /Council: Willow Park/ })).toContainText('Samira Haddad')
})

test.describe('with a session directory', () => {
  // Applies to this block alone; the tests outside it run with the default.
  test.use({ hasSessionDirectory: true })

  test('merges two contacts, and their group lists the result once', async ({ page }) => {
    await page.getByRole('button', { name: 'Contacts', exact: true }).click()
    await page.getByRole('button', { name: 'Find duplicates' }).click()
    const scan = page.getByRole('dialog', { name: 'Find duplicate contacts' })
    // Many screen readers announce only changes of a status that exists.
    await expect(scan.getByRole('status')).toHaveCount(1)
    await scan.getByRole('button', { name: 'Scan contacts' }).click()
    const group = scan.locator('details', { hasText: 'samira@fernhill.example' }).first()
    await group.locator('summary').click()
    await group.getByRole('button', { name: 'Review merge' }).click()

    const merge = page.locator('dialog.merge-dialog')
    // Keep the contact that isn't a member of the group.
    await merge
      .getByLabel('Contact identity to keep')
      .selectOption({ label: 'Samira Haddad · Samira@Fernhill.example' })
    const review = merge.getByRole('button', { name: 'Review selected contacts' })
    // Otherwise, a request in the background could be the first to notice that the session has ended.
    let hasClicked = false
    // Aborts API requests until the first POST, which is the review. The variable then stays true,
    // so the new sign-in and everything after it get through, including requests with other
    // methods.
    await page.route('**/api/**', (route) => {
      hasClicked ||= route.request().method() === 'POST'
      return hasClicked ? route.continue() : route.abort()
    })
    // Without its cookies, the browser is signed out as far as the server can tell, while the page
    // still shows the open dialog.
    await page.context().clearCookies()
    await review.click()
    await signIn(page, 'mira@tavro.test')
    // The dialog and the choice of the contact to keep have to survive the sign-in, because the
    // review is simply requested again.
    await review.click()
    await expect(merge).toContainText('No conflicting fields.')
    await expect(merge).toContainText('Studio (group)')
    await expect(merge).toContainText('The combined contact will be in')
    await merge.getByRole('button', { name: 'Apply contact updates' }).click()
    await expect(merge.locator('[aria-live="polite"]', { hasText: 'Updates confirmed' })).toBeVisible()
    // The removal comes as a second step after the confirmed updates, so the kept contact already
    // has the combined details when the other one goes.
    await merge.getByRole('button', { name: 'Review duplicate removal' }).click()
    await expect(merge.getByRole('alert')).toHaveText(/^Remove 1 duplicate contact/)
    await merge.getByLabel(/^I reviewed these contacts/).check()
    await merge.getByRole('button', { name: 'Remove reviewed duplicates' }).click()
    await expect(merge).toContainText('Merge complete')
    await merge.getByRole('button', { name: 'Done' }).click()
    // The other matches remain, without this one.
    await expect(scan).toContainText(/matching groups?/)
    await expect(scan).not.toContainText('samira@fernhill.example')
    await scan.getByRole('button', { name: 'Done' }).click()

    await page.getByLabel('Search contacts').fill('haddad')
    // Two contacts matched this search before the merge.
    await expect(page.locator('.contact-row')).toHaveCount(1)
    await page.getByLabel('Search contacts').fill('studio')
    await page.locator('.contact-row', { hasText: 'Contact group' }).click()
    // The kept contact wasn't a member, so one match means that it took the place of the removed
    // one. Zero would be a lost membership, and two a duplicate.
    await expect(page.getByLabel('Group members').getByText('Samira Haddad')).toHaveCount(1)
  })
})

test('people see that a dialog could not be loaded', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts' }).click()
  // The code of this dialog is loaded when it is first opened, so the route can still be set after
  // the page has loaded. The asterisk covers the rest of the file name.
  await page.route('**/assets/DuplicatesDialog*', (route) => route.abort())
  await page.getByRole('button', { name: 'Find duplicates' }).click()
  // A ratio of 1 requires the whole message to be inside the window. Merely being in the document
  // wouldn't help people who have to scroll to find it.
  await expect(page.getByText('This part of Tavro could not be loaded.')).toBeInViewport({ ratio: 1 })
})
