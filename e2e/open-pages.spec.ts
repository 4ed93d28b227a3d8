/*
 * Checks that pages which stay open remain correct while things change around them: sessions
 * expire, Tavro is updated, the connection fails, midnight passes, or another device edits the
 * same data. The tests intercept requests in the browser or change the mail server's data
 * directly. They then make the page notice, either by a focus event or by advancing the browser's
 * simulated clock, and check what it shows without a new navigation where possible.
 */
import { appendFileSync, cpSync } from 'node:fs'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import { accountButton, narrowWindow, signIn, test } from './page.ts'
import { startTavro } from './tavro.ts'

const rows = (page: Page) => page.locator('.message-row')
const footer = (page: Page) => page.locator('.list-footer').first()

test('a tab whose session has expired continues with that of another tab, and keeps its form', async ({
  context,
  tavro,
}) => {
  const [one, other] = [await context.newPage(), await context.newPage()]
  await one.goto(tavro.url)
  await signIn(one, 'mira@tavro.test')
  await other.goto(tavro.url)
  await other.getByRole('button', { name: 'Contacts', exact: true }).click()
  await other.getByRole('button', { name: 'New Contact' }).click()
  await other.getByLabel('Display name').fill('Bo Boatman')

  // The tabs share their cookies, so this ends the session of both at once while their contents
  // stay in memory.
  await context.clearCookies()
  for (const tab of [one, other]) {
    // Pages check for news when they get the focus. The event is dispatched by hand, because both
    // tabs are open in the same test.
    await tab.evaluate(() => window.dispatchEvent(new Event('focus')))
    await expect(tab.getByLabel('Email or username')).toBeVisible({ timeout: 30_000 })
  }
  await signIn(one, 'mira@tavro.test')
  // This tab doesn't sign in itself. It finds the session that the first tab has created, and must
  // show the form again with the text typed before.
  await other.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(other.getByLabel('Display name')).toHaveValue('Bo Boatman')
  // Saving proves that the requests of this tab work with the new session, not just that the form
  // is visible.
  await other.getByRole('button', { name: 'Save contact' }).click()
  await expect(other.getByLabel('Display name')).toBeHidden()
  await expect(accountButton(one)).toContainText('mira@tavro.test')
})

test('a website that has opened Tavro cannot replace it by a fake sign-in page', async ({ context, page, tavro }) => {
  // Keeps a reference to the opened window, which the website uses below.
  const body = '<button onclick="window.tavro = window.open(this.value)">Win a prize</button>'
  await context.route('http://prize.test/', (route) => route.fulfill({ body, contentType: 'text/html' }))
  await page.goto('http://prize.test/')
  const prize = page.getByRole('button')
  await prize.evaluate((button: HTMLButtonElement, url) => Object.assign(button, { value: url }), tavro.url)
  // Starts waiting before the click, since the new page could otherwise open unnoticed.
  const [popup] = await Promise.all([context.waitForEvent('page'), prize.click()])
  await expect(popup.getByLabel('Email or username')).toBeVisible()
  // Tries to navigate the opened window through the kept reference. If that worked, the sign-in
  // form would be gone and the next step would fail.
  await page.evaluate('tavro.location = "http://prize.test/"')
  await signIn(popup, 'mira@tavro.test')
  await expect(rows(popup).first()).toBeVisible()
})

test('a page whose scripts did not arrive offers to load them again', async ({ page, tavro }) => {
  await page.route('**/assets/*.js', (route) => route.abort('connectionreset'))
  await page.goto(tavro.url)
  const retry = page.getByRole('link', { name: 'try again' })
  await expect(retry).toBeHidden()
  // The link appears by means of an animation. Finishing it at once saves the test from waiting
  // for the delay.
  await page.evaluate(() => document.getAnimations().map((animation) => animation.finish()))
  await expect(retry).toBeVisible()
  // From here on the scripts can load, so the link has something to retry.
  await page.unrouteAll()
  await retry.click()
  await expect(page.getByLabel('Email or username')).toBeVisible()
  await expect(retry).toBeHidden()
})

test('an open page reports that Tavro was updated, and offers to reload', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await expect(rows(page).first()).toBeVisible()
  // Passes requests on to the real server but changes a header of the responses, so the page
  // believes that the server has a newer version of it.
  await page.route('**/api/**', async (route) => {
    const response = await route.fetch().catch(() => null)
    // A request can fail while the page reloads or closes. It is then left alone, so that the test
    // doesn't fail because of it.
    if (!response) return
    await route.fulfill({ response, headers: { ...response.headers(), 'x-tavro-page': 'newer' } }).catch(() => {})
  })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByText('Tavro was updated.')).toBeVisible()
  // Must happen before the reload, or the new page would receive the changed header and report an
  // update again.
  await page.unrouteAll()
  await page.getByRole('button', { name: 'Reload', exact: true }).click()
  await expect(rows(page).first()).toBeVisible()
  await expect(page.getByText('Tavro was updated.')).toBeHidden()
})

test.describe('in the desktop application', () => {
  // Makes the page behave as in the desktop application, where it offers a restart and not just a
  // reload.
  test.use({ userAgent: 'TavroDesktop/1' })

  test('a page that is newer than the running server asks for a restart, even after a reload', async ({
    page,
    sampleServer,
    directory,
  }) => {
    const staticDir = join(directory, 'page')
    // Works on a copy, because the test changes the page's files and other tests use the
    // originals.
    cpSync(join(import.meta.dirname, '../web/dist'), staticDir, { recursive: true })
    const tavro = await startTavro([sampleServer.entry], { staticDir })
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await expect(rows(page).first()).toBeVisible()
    await expect(page.getByText('Tavro was updated.')).toBeHidden()
    // A comment changes the file on disk but not how the page works. The server started with the
    // earlier file, so the page is now newer than the server.
    appendFileSync(join(staticDir, 'index.html'), '<!-- the next version -->')
    await page.reload()
    await expect(page.getByRole('button', { name: 'Restart', exact: true })).toBeVisible()
    // This server was started by the test itself, which therefore has to close it.
    await tavro.close()
  })
})

test.describe('left open for days', () => {
  test('the calendar moves to the new day at midnight, unless another date is selected', async ({ page, tavro }) => {
    // Installed before the page loads, so that the page's timers use the simulated clock from the
    // start.
    await page.clock.install({ time: new Date('2026-12-24T22:00:00') })
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    const hero = page.getByLabel('Day overview').nth(1)
    await expect(hero).toContainText('24')
    // From 22:00 to 01:00 on the next day. Like a laptop that wakes up, this fires due timers at
    // most once; the 61 seconds after it let a timer that runs every minute fire normally.
    await page.clock.fastForward('03:00:00')
    await page.clock.runFor('01:01')
    await expect(hero).toContainText('25')
    await page.getByRole('button', { name: /^Next/ }).first().click()
    await expect(hero).toContainText('26')
    // Two more days lead to December 27. The view stays on the 26th, because the user selected
    // that day.
    await page.clock.fastForward('48:00:00')
    await page.clock.runFor('01:01')
    await expect(hero).toContainText('26')
  })

  test('after a journey, messages show their times in the new time zone', async ({ page, tavro }) => {
    await page.clock.install()
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    const time = rows(page).first().locator('time')
    const before = await time.textContent()
    await rows(page).first().click()
    const heading = page.locator('.sent-time')
    await expect(heading).toContainText(before!)
    // The time zone is changed through Chromium's DevTools protocol, while the page stays open.
    const devtools = await page.context().newCDPSession(page)
    // This zone is 5 hours and 45 minutes ahead of UTC, so for most other zones even the minutes
    // differ.
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Kathmandu' })
    await page.clock.runFor('01:01')
    await expect(time).not.toHaveText(before!)
    // The list and the open message must agree on the new time, so neither may keep the old one.
    await expect(heading).toContainText((await time.textContent())!)
  })

  test('shows since when the mail server has been unavailable, until it is back', async ({ page, tavro }) => {
    await page.clock.install()
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await expect(footer(page)).toContainText('Connected mail')
    await page.route('**/api/mail-state*', (route) => route.abort())
    // Advances the clock in steps until the page reports the failure, so the test needn't know how
    // many failed requests that takes. The short timeout keeps unsuccessful rounds brief.
    await expect(async () => {
      await page.clock.runFor('00:10')
      await expect(footer(page)).toContainText(/No connection since \d/, { timeout: 100 })
    }).toPass()
    await narrowWindow(page, { width: 320, height: 560 })
    for (const section of ['Calendar', 'Contacts', 'Files', 'Mail']) {
      await page.getByRole('button', { name: section, exact: true }).click()
      // The notice exists in several sections, some of them hidden. The visible one must fit
      // completely on the narrow screen.
      await expect(page.getByText(/^No connection since \d/).filter({ visible: true })).toBeInViewport({ ratio: 1 })
    }
    await page.unrouteAll()
    await page.clock.runFor('00:11')
    await expect(footer(page)).toContainText('Connected mail')
  })
})

test('open contacts and files show changes by other clients, even after an outage', async ({
  context,
  sampleServer,
  mail,
}) => {
  // Moves the clock of the server forward independently of the simulated one in the browser.
  let clockOffset = 0
  const tavro = await startTavro([sampleServer.entry], { now: () => Date.now() + clockOffset })
  await context.clock.install()
  const [contacts, files] = [await context.newPage(), await context.newPage()]
  await contacts.goto(tavro.url)
  await signIn(contacts, 'mira@tavro.test')
  await contacts.getByRole('button', { name: 'Contacts', exact: true }).click()
  await expect(contacts.locator('.contact-row').first()).toBeVisible()
  // The first request for the folder fails too, so this page has to recover without ever having
  // had a list.
  await files.route('**/api/files?*', (route) => route.abort())
  await files.goto(tavro.url)
  await files.getByRole('button', { name: 'Files', exact: true }).click()
  await expect(files.getByRole('button', { name: 'Refresh folder' })).toBeVisible()

  await context.route('**/api/mail-state*', (route) => route.abort())
  await expect(async () => {
    await context.clock.runFor('00:10')
    for (const page of [contacts, files])
      await expect(page.getByText(/^No connection since \d/).last()).toBeVisible({ timeout: 100 })
  }).toPass()

  const account = mail.account('mira@tavro.test')
  const card = {
    '@type': 'Card',
    version: '1.0',
    uid: 'elsewhere',
    updated: new Date(Date.now() + 60_000).toISOString(),
  }
  // Both changes are made while the pages are cut off, so they must be found after the outage and
  // not through a notification at the time.
  account.contacts.addCard([account.contacts.books.all()[0]!.id], { ...card, name: { full: 'Elsa Where' } })
  account.files.add({ ...[...account.files.childrenOf(null)][0]!, name: 'Rota of the pond.txt' })
  // Handlers of the context and of a page are separate, so both have to be removed.
  await context.unrouteAll()
  await files.unrouteAll()
  // Tavro caches sorted contacts for some minutes.
  clockOffset = 10 * 60_000
  // In small steps, because a longer one would time out running requests.
  await expect(async () => {
    await context.clock.runFor('00:10')
    await expect(contacts.getByText('Elsa Where').first()).toBeVisible({ timeout: 300 })
    await expect(files.getByText('Rota of the pond.txt').first()).toBeVisible({ timeout: 300 })
  }).toPass()
  await expect(files.getByText(/^No connection since/)).toHaveCount(0)
  await tavro.close()
})

test('the open details of an event show changes by a phone', async ({ page, tavro, mail }) => {
  const { events } = mail.account('mira@tavro.test').calendars
  // Changes an event as another device would: the content is replaced, the update is recorded so
  // that clients can learn of it, and the focus event makes the page ask.
  const change = async (title: string, changes: object) => {
    const event = events.all().find(({ content }) => content.title === title)!
    event.content = { ...event.content, ...changes }
    events.recordUpdate(event.id)
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  }
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  await page.getByRole('button', { name: 'Willow Park: planting plan' }).click()
  const details = page.getByRole('dialog')
  await expect(details).toContainText('Field maples are in')
  await change('Willow Park: planting plan', { description: 'Moved to the large greenhouse' })
  // The dialog is still open, so its text must have been updated in place.
  await expect(details).toContainText('Moved to the large greenhouse')
  await details.getByRole('button', { name: 'Done' }).click()

  await page.getByRole('button', { name: 'Swimming' }).first().click()
  await expect(details.getByRole('button', { name: 'Edit event' })).toBeVisible()
  const { start } = events.all().find(({ content }) => content.title === 'Swimming')!.content
  // Moves the whole series by an hour. The opened occurrence no longer exists at its old time, so
  // the dialog reports this instead of showing another one.
  await change('Swimming', { start: String(start).replace('17:30', '18:30') })
  await expect(details).toContainText('This occurrence changed.')
  await change('Swimming', { start })
})

test('an open group shows changes by a phone, including new members', async ({ page, tavro, mail }) => {
  const { contacts } = mail.account('mira@tavro.test')
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'Groups', exact: true }).click()
  await page.locator('.contact-row', { hasText: 'Family' }).click()
  const details = page.getByLabel('Contact details')
  await expect(details.getByRole('heading', { name: 'Group members (' })).toBeVisible()

  // Searches the serialized name, because names are structured objects.
  const group = contacts.cards.all().find(({ content }) => JSON.stringify(content.name).includes('Family'))!
  const { uid } = contacts.cards.all().find(({ content }) => JSON.stringify(content.name).includes('Samira'))!.content
  // Members are stored as a map from the contact's `uid` to true, so the existing ones are copied
  // and one key is added.
  const members = { ...(group.content.members as object), [String(uid)]: true }
  group.content = { ...group.content, members, notes: { n: { note: 'Sunday at eight' } } }
  contacts.cards.recordUpdate(group.id)
  // The simulated clock has to run for the page to ask again. Checks the note and the new member
  // in the same round, since both came with one update.
  await expect(async () => {
    await page.clock.runFor('00:10')
    await expect(details).toContainText('Sunday at eight', { timeout: 300 })
    await expect(details.getByLabel('Group members')).toContainText('Samira', { timeout: 300 })
  }).toPass()
})

test('reports that another device has deleted the open message', { tag: ['@cyrus', '@dovecot'] }, async ({
  page,
  tavro,
  sampleServer,
}) => {
  // The time makes the subject unique, because the message is later found and removed by its
  // subject.
  const subject = `Going ${Date.now()}`
  await sampleServer.deliver('mira@tavro.test', `From: Cy <cy@shop.example>\r\nSubject: ${subject}\r\n\r\nHello\r\n`)
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await rows(page).filter({ hasText: subject }).click()
  await expect(page.getByText('Hello').last()).toBeVisible()
  await sampleServer.remove('mira@tavro.test', subject)
  // The message is still open at this moment. The page must keep the user informed instead of just
  // closing it.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByText('This message was moved or deleted on another device.')).toBeVisible({ timeout: 20_000 })
})
