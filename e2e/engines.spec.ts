/*
 * Drives real browsers through one long session of mail, calendar, reminders, composing and files,
 * and checks at the end that the page reported no errors. The loop defines one test for each
 * engine, and its steps build on each other: the subject contains the engine's name and is the
 * text by which later steps recognize the message, the event and the sent mail. Functions given to
 * page.run() are executed in the page, so they use nothing from the test around them. The last
 * test uses Playwright's own page to check the notice for outdated browsers.
 */
import { copyFileSync, globSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from '@playwright/test'
import { messageSource, test } from './page.ts'
import { DrivenPage, engines, HEIGHT, testsEngines, WIDTH } from './web-driver.ts'

const MIRA = 'mira@tavro.test'
const RECEIPT = join(import.meta.dirname, '../mailserver/samples/files/rent-receipt.pdf')
/**
 * WebDriver represents keys without a character by code points of the private use area.
 */
const F6 = '\ue036'

test.use({ hasSessionDirectory: true })

for (const [name, start] of Object.entries(engines)) {
  test(`the main workflows work in ${name}`, async ({ tavro, sampleServer, mail, directory }) => {
    test.skip(!testsEngines, 'The browsers are missing (tools/install-engines.sh).')
    test.slow()
    const subject = `Hello ${name}`
    const source = messageSource(1, subject, 'Content-Type: text/html\r\n')
    // In a replacement, "$&" stands for the matched text, so the link is added after the greeting.
    // Its host must not be looked up, which the end of the test checks.
    await sampleServer.deliver(MIRA, source.replace('\nHello', '$& <a href="https://opened.invalid/">there</a>'))
    // In these browsers, such a name replaces a function of the document. The list has to load nevertheless.
    const hostile = '\n<html><img name="createDocumentFragment">'
    await sampleServer.deliver(MIRA, messageSource(2).replace('\nHello', hostile))
    const hostLog = join(directory, 'hosts')
    // This has to happen before start(), because a process gets its environment when it is
    // launched.
    Object.assign(process.env, { MOZ_LOG: 'sync,nsHostResolver:5', MOZ_LOG_FILE: hostLog })
    const { calendars } = mail.account(MIRA)
    const longName = 'Offers of all carpenters in the valley for the new roof of the boathouse at the pond'
    mail.account(MIRA).mailboxAt(longName)
    const page = new DrivenPage(await start())
    try {
      await page.open(tavro.url)
      await page.type('input', 'Email or username', MIRA)
      await page.type('input', 'Password', 'tavro')
      await page.click('button', 'Connect mailbox')

      // Read a message and move it.
      await page.click('.message-row *', subject)
      await page.find('article h1, article h2', subject)
      const text = () => page.run(() => document.querySelector('iframe')?.contentDocument?.body?.textContent)
      await expect.poll(text).toContain('Hello')
      // From the list to the message, then to the folders.
      await page.press(F6)
      await page.press(F6)
      expect(await page.run(() => document.activeElement?.matches(':focus-visible'))).toBe(true)
      await page.click('button', 'Move')
      // The long name is selected only to see whether the layout becomes too wide for it. The
      // message goes to Travel, which is selected afterwards.
      await page.click('option', longName)
      expect(await page.run(findSidewaysScrollers)).toEqual([])
      await page.click('option', 'Travel')
      await page.click('button', 'Move message')
      await expect.poll(async () => String(await sampleServer.messagesIn(MIRA, 'Travel'))).toContain(subject)

      await page.click('button', 'Manage message tags')
      await page.type('input', 'Tag name', 'Pond')
      await page.click('button', 'Create tag')
      await page.find('button', 'Edit tag Pond')
      expect(await page.run(findSidewaysScrollers)).toEqual([])
      await page.click('button', 'Done')

      if (name === 'Firefox') {
        await page.click('button', 'Search options')
        await typeDateOver(page, 'Search start date')
        await page.click('button', 'Close search options')
      }
      await page.click('button', 'Calendar')
      if (name === 'Firefox') await typeDateOver(page, 'Calendar date')
      await page.click('button', 'New Event')
      await page.type('input', 'Event title', subject)
      await page.type('textarea', 'Event description', 'At the pond')
      await page.click('button', 'Save event')
      await expect.poll(() => calendars.events.all().map(({ content }) => content.title)).toContain(subject)

      await page.click('button', 'Week')
      await page.find('.time-event *', subject)
      expect(await page.run(scrollWeekSideways)).toBe(0)
      // WebKit's pictures can be outdated while the machine is busy.
      if (name === 'Firefox') {
        // The hours are separated by lines.
        const picture = await page.screenshot()
        // Without their background, the columns have to look different, which shows that the lines
        // were drawn.
        await page.run(() => {
          for (const day of document.querySelectorAll<HTMLElement>('.time-column')) day.style.background = 'none'
        })
        // The pictures are compared outside of expect(), so that a failure doesn't print them in
        // full.
        expect(picture === (await page.screenshot())).toBe(false)
        // The hours that are on the screen are also those on paper.
        const paper = await page.print()
        // Both prints are made without the background, so the scroll position is what differs
        // between them. The calendar must not be at the top already, or the lengths would be
        // equal.
        await page.run(() => document.querySelector('.calendar-time-scroll')!.scrollTo(0, 0))
        expect(paper.length === (await page.print()).length).toBe(false)
      }
      await page.click('button', 'Today')

      // A reminder must not cover the page below it.
      const start = Temporal.Now.plainDateTimeISO('UTC').add({ seconds: 2 }).toString({ smallestUnit: 'second' })
      const alerts = { 1: { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset: 'PT0S' } } }
      calendars.addEvent({
        calendarIds: new Set([calendars.defaultId]),
        content: { '@type': 'Event', uid: 'call', title: 'Call', start, timeZone: 'Etc/UTC', alerts },
      })
      await page.find('button', 'Snooze reminder')
      const height = await page.run(() => document.querySelector('[aria-label=Reminders]')?.clientHeight)
      expect(height).toBeLessThan(200)
      await page.click('button', 'Snooze reminder')

      await page.click('button', 'Mail')
      await page.click('button', 'Compose new message')
      await page.type('input', 'Recipient', 'jonas@tavro.test')
      await page.type('input', 'Subject', subject)
      await page.type('textarea', 'Message body', 'The pond is frozen.')
      // As on a phone.
      await page.resize(600, HEIGHT)
      expect(await page.run(findSidewaysScrollers)).toEqual([])
      await page.resize(WIDTH, HEIGHT)
      await page.click('button', 'Send')
      await expect
        .poll(async () => String(await sampleServer.messagesIn('jonas@tavro.test', 'Inbox')))
        .toContain(subject)

      // One of two selected files changes before the upload.
      const list = join(directory, `${name}.txt`)
      const receipt = join(directory, `${name}.pdf`)
      copyFileSync(RECEIPT, receipt)
      writeFileSync(list, 'first')
      // An old modification time guarantees that the later write changes it, however fast the test
      // gets there. The size changes too.
      utimesSync(list, 0, 0)
      await page.click('button', 'Files')
      await page.click('button', 'Add File')
      // WebDriver separates several paths with line breaks. The text file comes second and is
      // therefore file 2 below.
      await page.type('input', 'File to upload', `${receipt}\n${list}`)
      await page.find('input', 'Name for file 2')
      writeFileSync(list, 'second and longer')
      await page.click('button', 'Upload files')
      await page.find('[role=alert]', 'This file has changed since it was chosen. Choose it again.')
      await page.click('button', 'Skip file 2')
      await page.click('button', 'Confirm discard')
      await page.click('button', 'Done')

      // The files must not vanish.
      await page.click('button', 'Grid view')
      await page.click('.file-row *', `${name}.pdf`)
      await page.find('button', 'Preview file')
      expect(await page.run(findSidewaysScrollers)).toEqual([])
      await page.click('button', 'Preview file')
      await page.click('summary', 'Read page text')
      await expect.poll(() => page.run(() => document.querySelector('.pdf-text')?.textContent)).toContain('Rent')
      await page.click('button', 'Close file preview')

      await page.click('button', 'Settings')
      await page.find('button', 'Sign out')
      expect(await page.run(findSidewaysScrollers)).toEqual([])
      await page.click('button', 'Sign out')
      await page.find('input', 'Email or username')
      expect(await page.errors()).toEqual([])
    } finally {
      await page.close()
    }

    // Only Firefox logs its DNS lookups. A lookup of the link's host would have told the sender that the message was
    // opened.
    if (name !== 'Firefox') return
    // The log is read after the browser was closed, when it is complete. Firefox adds to the given
    // name and can write several files, and latin1 decodes any byte.
    const log = globSync(`${hostLog}*`).map((path) => readFileSync(path, 'latin1'))
    // Proves that lookups were logged at all. Otherwise, an empty log would pass the next check.
    expect(log.join()).toContain('host [127.0.0.1]')
    expect(log.join()).not.toContain('opened.invalid')
  })
}

test('tells an outdated browser which version Tavro needs', async ({ tavro, page }) => {
  for (const missing of ['RegExp.escape', 'Intl.Segmenter']) {
    // Init scripts run before the page's own scripts and stay registered, so the second round
    // lacks both features.
    await page.addInitScript(`delete ${missing}`)
    await page.goto(tavro.url)
    await expect(page.getByText('Tavro needs a newer browser')).toBeVisible()
    // Scripts that finish loading later must not replace the notice, so the text is checked again
    // when the network is quiet.
    await page.waitForLoadState('networkidle')
    await expect(page.locator('#root')).toHaveText(/^Tavro needs a newer browser: .* or any later one\.$/)
  }
})

/** Types a date over another one whose day doesn't exist in the new month. */
async function typeDateOver(page: DrivenPage, label: string): Promise<void> {
  await page.type('input', label, '2026-12-30')
  await page.run(() => document.querySelector<HTMLInputElement>('input[type=date]')?.focus())
  // The month is typed first. At that point, the old day would make it February 30, which must not
  // disturb the rest of the input.
  for (const key of '02152027') await page.press(key)
  const date = () => page.run(() => document.querySelector<HTMLInputElement>('input[type=date]')?.value)
  await expect.poll(date).toBe('2027-02-15')
}

/** Scrolls by less than half a week. Returns how far the grid is from a whole week afterwards. */
function scrollWeekSideways(): number {
  const grid = document.querySelector('.calendar-time-scroll')!
  const start = grid.scrollLeft
  grid.scrollLeft += 100
  // A result of 0 means that the grid moved back to the week where it started. If it simply stayed
  // where it was put, the result would be 100.
  return grid.scrollLeft - start
}

/** Returns the classes of all elements that can be scrolled sideways. */
function findSidewaysScrollers(): string[] {
  // Content that is wider than its element is not enough, as it can also be cut off or overflow
  // visibly.
  const canScroll = (element: Element) =>
    element.scrollWidth > element.clientWidth && ['auto', 'scroll'].includes(getComputedStyle(element).overflowX)
  return [...document.querySelectorAll('*')].filter(canScroll).map((element) => element.className)
}
