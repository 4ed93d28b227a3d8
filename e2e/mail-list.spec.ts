/*
 * Browser tests for the message list: how it loads and scrolls, where the keyboard focus goes, how
 * messages are selected, and how the reading layouts behave. Before each test, a mail server and
 * the app are started and the first account is signed in, and the page, rows and servers are kept
 * in variables that the helpers use too. Seeded letters are numbered from the top, so the row with
 * index 2 shows Letter 3 until something is added or removed, and many checks rely on that.
 * Changes made through mail reach the app from outside, as from another program.
 */
import { expect, type Locator, type Page } from '@playwright/test'
import { type Backend, startBackend } from './backend.ts'
import {
  accountButton,
  HUMAN_PRESS,
  loadRows,
  messageSource,
  narrowWindow,
  pressEnter,
  seedMessages,
  signIn,
  test,
} from './page.ts'
import { startTavro, type Tavro } from './tavro.ts'

const ANN = 'ann@tavro.test'
const BEN = 'ben@tavro.test'

let mail: Backend
let tavro: Tavro
let page: Page
let rows: Locator

// The first account has 1200 messages, but the list starts with 50 rows, so tests that need later
// ones call loadRows. Waiting for these 50 also makes sure that the list is ready before a test
// begins.
test.beforeEach(async ({ page: opened, backend }) => {
  const accounts = [ANN, BEN].map((login) => ({ login, password: 'tavro', displayName: login }))
  mail = await startBackend(backend, [
    { ...accounts[0]!, messages: seedMessages(1200) },
    { ...accounts[1]!, messages: seedMessages(3) },
  ])
  tavro = await startTavro([mail.entry])
  page = opened
  rows = page.locator('.message-row')
  await page.goto(tavro.url)
  await signIn(page, ANN)
  await expect(rows).toHaveCount(50)
})

test.afterEach(async () => {
  await tavro.close()
  await mail.close()
})

/** Returns the first visible row, and its distance from the upper edge. */
function firstRow(): Promise<{ subject?: string; offset?: number }> {
  // Runs in the browser. A row counts as visible as soon as its lower edge is below the upper edge
  // of the list, so the offset can be negative: with the list at 100 and a row from 80 to 140, it
  // is -20. Without such a row, both values are undefined.
  return page.locator('.mail-list').evaluate((list) => {
    const edge = list.getBoundingClientRect().top
    const first = [...list.querySelectorAll('.message-row')].find((row) => row.getBoundingClientRect().bottom > edge)
    return {
      subject: first?.querySelector('.row-subject')?.textContent,
      offset: first && Math.round(first.getBoundingClientRect().top - edge),
    }
  })
}

async function openMailbox(username: string): Promise<void> {
  await accountButton(page).click()
  await page.getByRole('button', { name: username }).first().click()
  await expect(accountButton(page)).toContainText(username)
}

test('a long list keeps its position while another mailbox is open', {
  tag: ['@cyrus', '@dovecot'],
}, async () => {
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Add mailbox' }).click()
  await signIn(page, BEN)
  await openMailbox(ANN)

  await loadRows(page, 301)
  await page.getByText('Letter 300', { exact: true }).evaluate((row) => row.scrollIntoView({ block: 'start' }))
  // Wheel events go to whatever is under the pointer, so it must be above the list. The odd
  // distance leaves the list between two row edges, which means that the exact offset has to be
  // restored and not just the row. The wait is needed because wheel returns before scrolling has
  // finished.
  await page.mouse.move(400, 500)
  await page.mouse.wheel(0, 37)
  await page.waitForTimeout(300)
  const before = await firstRow()
  expect(before.subject).toMatch(/^Letter (299|300|301)$/)

  await openMailbox(BEN)
  await expect(rows).toHaveCount(3)
  await openMailbox(ANN)
  await expect.poll(firstRow).toEqual(before)
})

test('lists every conversation once, even if the mailbox changes while the list loads', {
  tag: '@cyrus',
}, async () => {
  test.slow()
  await loadRows(page, 200)
  // With 200 rows loaded, Letter 201 moves up to position 200 when Letter 170 goes. A list that
  // simply continued at position 201 would skip it.
  await mail.remove(ANN, 'Letter 170')
  const references = 'In-Reply-To: <Letter150@shop>\r\nReferences: <Letter150@shop>\r\n'
  await mail.deliver(ANN, messageSource(0, 'Re: Letter 150', references))
  await expect(page.getByText('Re: Letter 150')).toBeAttached({ timeout: 20_000 })
  // The user hasn't scrolled any further.
  expect(await rows.count()).toBeLessThan(300)

  // Of 1200 conversations, one was removed, and the reply belongs to an existing one, so 1199 rows
  // remain.
  await loadRows(page, 1199)
  const subjects = await page.locator('.row-subject').allTextContents()
  const numbers = subjects.map((subject) => Number(/\d+/.exec(subject)?.[0]))
  const expected = Array.from({ length: 1200 }, (_, index) => index + 1).filter((number) => number !== 170)
  // Sorted by number because conversation 150 is now at the top. Comparing the whole array finds
  // gaps as well as duplicates, since a repeated row would add a second copy of its number.
  expect(numbers.toSorted((one, other) => one - other)).toEqual(expected)
  expect(subjects[0]).toBe('Re: Letter 150')
})

test('a message opened under "Unread" stays until the next one is opened', {
  tag: ['@cyrus', '@dovecot'],
}, async () => {
  for (const number of [1301, 1302, 1303]) await mail.deliver(ANN, messageSource(number))
  await page.getByRole('button', { name: 'Unread', exact: true }).click()
  // Some servers report new mail only at the next request.
  await expect(rows).toHaveCount(3, { timeout: 20_000 })
  const flagRequests: string[] = []
  page.on('request', (request) => {
    if (request.url().includes('api/mail-flag')) flagRequests.push(request.postData() ?? '')
  })

  await page.getByText('Letter 1302').click()
  await expect(page.getByRole('heading', { name: 'Letter 1302' })).toBeVisible()
  await expect(page.locator('.unread-count')).toHaveText('2 unread')
  // Three rows are listed, but the open message has been read and no longer counts, neither here
  // nor in the footer.
  await expect(rows.getByRole('img', { name: 'Unread' })).toHaveCount(2)
  await expect(page.locator('.list-footer')).toContainText('2 of 2 messages')
  await mail.deliver(ANN, messageSource(1304))
  // The three unread messages and the open one. The list has been refreshed by now, which must not
  // remove the open message or mark it as read a second time.
  await expect(rows).toHaveCount(4, { timeout: 20_000 })
  await expect(page).toHaveTitle(/\(3\)/)
  await expect(page.getByRole('region', { name: 'Reading pane' }).getByText('Hello')).toBeVisible()
  expect(flagRequests).toHaveLength(1)

  await page.getByText('Letter 1301').click()
  // Letter 1302 leaves now that it is closed. Letter 1301 has been read but is open, so it stays
  // with 1303 and 1304.
  await expect(rows).toHaveCount(3)
  await expect(rows.filter({ hasText: 'Letter 1302' })).toHaveCount(0)
})

test('rows do not move when scrolling stops', async () => {
  await page.mouse.move(400, 500)
  for (let step = 0; step < 12; step++) {
    await page.mouse.wheel(0, 2500)
    // Measured inside the browser, because calls from the test would take too long to see single
    // frames. Two frames let the scrolling take effect, then the row under the pointer is watched
    // for 15 more. The same element is measured twice, so a row that was replaced meanwhile would
    // show up too: outside the document, its position is 0.
    const hasMoved = await page.evaluate(async () => {
      const frames = async (count: number) => {
        for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
      }
      await frames(2)
      const row = document.elementFromPoint(400, 500)?.closest('.message-row')
      const before = row?.getBoundingClientRect().top
      await frames(15)
      return before !== row?.getBoundingClientRect().top
    })
    expect(hasMoved).toBe(false)
  }
})

test('the keyboard moves through the list and opens messages, with a visible focus', async () => {
  const focused = page.locator('.message-row:focus-visible')
  // After signing in, the focus is in the list.
  await expect(page.locator('.message-row:focus')).toContainText('Letter 1')
  await page.keyboard.press('Shift+F6')
  await page.keyboard.press('F6')
  await expect(focused).toContainText('Letter 1')
  await page.keyboard.press('Enter')
  for (let step = 0; step < 20; step++) await page.keyboard.press('j')
  await expect(page.getByRole('heading', { name: 'Letter 21', exact: true })).toBeVisible()
  await page.keyboard.press('k')
  await expect(page.getByRole('heading', { name: 'Letter 20', exact: true })).toBeVisible()

  await page.keyboard.press('F6')
  await expect(focused).toHaveCount(0)
  // Coming back to the list leads to the row of the open message, Letter 20, and not to the first
  // row or the one where the keyboard started.
  await page.keyboard.press('Shift+F6')
  await expect(focused).toContainText('Letter 20')
  await expect(focused).toBeInViewport({ ratio: 1 })
  expect(await focused.evaluate((row) => getComputedStyle(row).outlineStyle)).not.toBe('none')

  await page.keyboard.press('F6')
  await expect(focused).toHaveCount(0)
  await page.keyboard.press('Escape')
  await expect(focused).toContainText('Letter 20')
  await page.keyboard.press('ArrowDown')
  await expect(focused).toContainText('Letter 21')
})

test('R opens the message whose row has the focus, and then replies to it', async () => {
  await rows.nth(0).click()
  // Moves the focus to Letter 2 while Letter 1 is still open. The first "r" must not reply to
  // Letter 1, which is no longer the focused row, so it just opens Letter 2.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('r')
  await expect(page.getByRole('heading', { name: 'Letter 2', exact: true })).toBeVisible()
  await expect(page.getByRole('dialog')).toHaveCount(0)
  await page.keyboard.press('r')
  await expect(page.getByRole('dialog').getByLabel('Subject')).toHaveValue('Re: Letter 2')
})

test('clicks with Ctrl select the open message and others, or take them out again', async () => {
  await rows.nth(1).click()
  const download = page.getByRole('button', { name: 'Download original (.eml)' })
  await expect(download).toBeVisible()
  // The first click with Ctrl also takes in the open message, so Letters 2 and 4 are selected. The
  // next adds Letter 5, and the last takes Letter 4 out again, which leaves 2 and 5.
  await rows.nth(3).click({ modifiers: ['ControlOrMeta'] })
  await rows.nth(4).click({ modifiers: ['ControlOrMeta'] })
  await rows.nth(3).click({ modifiers: ['ControlOrMeta'] })
  await expect(page.getByText('2 selected', { exact: true })).toBeVisible()
  await expect(download).toBeHidden()
  await expect(rows.nth(1).getByRole('checkbox')).toBeChecked()
  await expect(rows.nth(4).getByRole('checkbox')).toBeChecked()

  // On tablets, the buttons below the open message only have icons, and the number of messages that they change.
  await narrowWindow(page, { width: 800, height: 900 })
  const trash = page.locator('.reader-footer').getByRole('button', { name: 'Move to Trash' })
  // The number is generated by the style sheet and isn't in the document's text, so it must be
  // read from the computed style. That includes the quotation marks, and gives "none" if there is
  // no number.
  const count = () => trash.evaluate((button) => getComputedStyle(button, '::after').content)
  await expect.poll(count).toBe('"2"')
  await page.getByRole('heading', { name: 'Letter 2', exact: true }).click({ button: 'right' })
  await expect(page.getByRole('menuitem', { name: 'Move to Trash (2)' })).toBeVisible()
  // On phones, the message covers the list, and they only change this message.
  await page.setViewportSize({ width: 400, height: 900 })
  await expect.poll(count).toBe('none')
})

test('the arrow keys continue at the message that was closed', async () => {
  for (const layout of ['right', 'list']) {
    // The layout is passed as an argument because the function runs in the browser and can't see
    // the loop variable. The app is then reloaded to make it start with the stored layout.
    await page.evaluate((layout) => localStorage.setItem('tavro.reading-layout.v1', layout), layout)
    await page.reload()
    await rows.first().click()
    await expect(page.getByRole('heading', { name: 'Letter 1', exact: true })).toBeVisible()
    // The reader has the focus, so that the keys scroll the message.
    await page.locator('.reader-scroll').click({ position: { x: 5, y: 5 } })
    // From Letter 1, 25 steps lead to Letter 26, which is the row with index 25. After closing it,
    // the arrow key must go to index 26, not to the row below the one that was clicked.
    for (let step = 0; step < 25; step++) await page.keyboard.press('j')
    await expect(page.getByRole('heading', { name: 'Letter 26', exact: true })).toBeVisible()
    await page.keyboard.press('Escape')
    await expect(rows.nth(25)).toBeFocused()
    await expect(rows.nth(25)).toBeInViewport({ ratio: 1 })
    await page.keyboard.press('ArrowDown')
    await expect(rows.nth(26)).toBeFocused()
  }
})

test('every layout has room for mail on a laptop, and a way back to the list', async () => {
  await page.setViewportSize({ width: 1366, height: 660 })
  await page.evaluate(() => localStorage.setItem('tavro.reading-layout.v1', 'below'))
  await page.reload()
  await rows.first().click()
  for (const row of [0, 1]) await expect(rows.nth(row)).toBeInViewport({ ratio: 1 })
  await expect(page.locator('.live-body')).toBeInViewport()
  await page.getByRole('button', { name: 'Full screen message' }).click()
  await expect(rows.first()).toBeHidden()
  // The browser's Back button must leave the full-screen message and stay in the app, so opening
  // it has to add an entry to the history.
  await page.goBack()
  await expect(rows.first()).toBeVisible()

  await page.evaluate(() => localStorage.setItem('tavro.reading-layout.v1', 'list'))
  await page.reload()
  await rows.first().click()
  await expect(rows.first()).toBeHidden()
  await page.goBack()
  await rows.first().click()
  await page.getByRole('button', { name: 'Back to inbox' }).click()
  await expect(rows.first()).toBeFocused()
})

test.describe('in Hebrew', () => {
  test.use({ locale: 'he-IL' })

  test('dates begin with the day, from right to left', async () => {
    await rows.first().click()
    for (const date of [page.locator('.day-label').first(), page.locator('.sent-time')]) {
      const [day, month] = await date.evaluate((element) => {
        const text = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode() as Text
        // Measures one character for each pattern: the first digit and the first Hebrew letter.
        // Digits run from left to right even in Hebrew text, so the first digit of a two-digit day
        // is its left one, next to the month.
        return [/\d/, /[א-ת]/].map((pattern) => {
          const range = document.createRange()
          range.setStart(text, text.data.search(pattern))
          range.setEnd(text, range.startOffset + 1)
          return range.getBoundingClientRect()
        })
      })
      // Before the month, and not separated from it by the year.
      expect(Math.abs(day!.left - month!.right)).toBeLessThan(12)
    }
  })
})

test('the keyboard keeps its place after a change', { tag: '@dovecot' }, async () => {
  const focused = page.locator(':focus')
  await rows.nth(1).focus()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Space')
  await expect(focused).toHaveAccessibleName('Unstar message from Cy')

  // Opens the menu of the row from the keyboard. End goes to its last entry, and "m" then has to
  // find an entry by its first letter from there.
  await page.keyboard.press('Shift+F10')
  await page.keyboard.press('End')
  await page.keyboard.press('m')
  await expect(focused).toHaveText('Move to Trash')
  await page.keyboard.press('Enter', HUMAN_PRESS)
  // Letter 2 is gone and Letter 3 has taken its place. The steps below repeat this with other ways
  // to remove a message, and each time the focus must be on the row that moved up.
  await expect(rows.nth(1)).toContainText('Letter 3')
  await expect(rows.nth(1)).toBeFocused()

  await page.keyboard.press('Enter', HUMAN_PRESS)
  await page.getByRole('toolbar').getByRole('button', { name: 'Move to Trash' }).click()
  await expect(rows.nth(1)).toContainText('Letter 4')
  await expect(rows.nth(1)).toBeFocused()

  const footer = page.locator('.reader-footer')
  await page.keyboard.press('Enter', HUMAN_PRESS)
  await pressEnter(footer.getByRole('button', { name: 'Move', exact: true }))
  await page.getByLabel('Destination').selectOption({ index: 1 })
  await pressEnter(page.getByRole('button', { name: 'Move message' }))
  await expect(rows.nth(1)).toContainText('Letter 5')
  await expect(rows.nth(1)).toBeFocused()

  // If the next message opens automatically, the focus stays on the button.
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: /^Reading/ }).click()
  await page.getByLabel(/^After archiving/).selectOption('next')
  await page.keyboard.press('Escape')
  await rows.nth(1).click()
  // Row 1 is Letter 5 here. Moving it to Trash opens Letter 6, and moving that one opens Letter 7,
  // so Escape then returns to row 1 again.
  for (const next of ['Letter 6', 'Letter 7']) {
    await pressEnter(footer.getByRole('button', { name: 'Move to Trash' }))
    await expect(page.locator('article')).toContainText(next)
    await expect(focused).toHaveAccessibleName('Move to Trash')
  }
  await page.keyboard.press('Escape')
  await expect(rows.nth(1)).toBeFocused()

  // In a small window, the message replaces the list.
  await narrowWindow(page, { width: 720, height: 450 })
  await page.keyboard.press('Enter')
  await expect(page.locator('.reader-scroll')).toBeFocused()
})

test('the next message has the focus after several were moved to Trash, or removed by a phone', async () => {
  // Opens Letter 3, and the next line selects Letters 2 and 3. The open message is thus among
  // those removed, and Letter 4 moves up to row 1.
  await rows.nth(2).press('Enter', HUMAN_PRESS)
  for (const row of [1, 2]) await rows.nth(row).getByRole('checkbox').press('Space', HUMAN_PRESS)
  await pressEnter(page.getByRole('button', { name: 'Move selected to Trash' }))
  await expect(rows.nth(1)).toContainText('Letter 4')
  await expect(rows.nth(1)).toBeFocused()
  await mail.remove(ANN, 'Letter 4')
  await expect(rows.nth(1)).toContainText('Letter 5', { timeout: 30_000 })
  await expect(rows.nth(1)).toBeFocused()
})

for (const [name, press] of [
  ['a click', (button: Locator) => button.click()],
  ['Enter', pressEnter],
] as const) {
  test(`the arrow keys continue at the same place after ${name} on "Undo"`, async () => {
    await rows.nth(2).click()
    await page.locator('.reader-footer').getByRole('button', { name: 'Archive' }).click()
    await expect(rows.nth(2)).toContainText('Letter 4')
    await expect(rows.nth(2)).toBeFocused()
    await press(page.getByRole('button', { name: 'Undo' }))
    // Letter 3 is back at index 2 and pushes Letter 4 down to index 3. The focus must follow the
    // message and not stay at the index.
    await expect(rows.nth(3)).toContainText('Letter 4')
    await expect(rows.nth(3)).toBeFocused()
  })
}
