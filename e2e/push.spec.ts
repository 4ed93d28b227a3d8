/*
 * Drives push notifications in a real browser, from a delivered message to the notification on
 * screen. Each test gets a fresh mail server, app server and fake push service, which the helpers
 * reach through module variables. A delivered message makes the app server send a push, which the
 * fake service records in `received`. The browser never gets that push by itself: the test takes
 * the recorded payload and hands it to the service worker through DevTools, then reads the
 * notifications that the worker shows. A test must therefore turn alerts on and wait for the
 * recorded push before it delivers anything to the worker.
 */
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, expect, type Page } from '@playwright/test'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestPushService } from '../server/push/testing.ts'
import type { PushPayload } from '../shared/accounts/push.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import { accountButton, messageSource, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const anna = 'anna@tavro.test'
const ben = 'ben@tavro.test'
let mail: MailServer
let service: TestPushService
let tavro: Tavro
/** How far the server's clock is ahead. It sends an account's pushes at least two seconds apart. */
let clockOffset = 0

test.beforeEach(async ({ context }) => {
  mail = await startMailServer({
    accounts: [anna, ben].map((login) => ({ login, password: 'tavro', displayName: login })),
  })
  service = new TestPushService()
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-test-'))
  // `now` reads `clockOffset` at each call, so a test can move the clock of a server that is
  // already running.
  const options = { sessionDirectory, fetcher: service.fetcher, now: () => Date.now() + clockOffset }
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], options)
  // Without this permission the worker could not show notifications, and the browser would wait
  // for an answer to its prompt.
  await context.grantPermissions(['notifications'])
  // The script runs in each page of the context before the page's own code, so the app never sees
  // the real push manager. Playwright sends the function as text, so it can't use variables from
  // outside its body.
  await context.addInitScript(mockPushManager, service.subscription('browser'))
})
test.afterEach(async () => {
  // A server is undefined here if the first setup failed before starting it.
  await tavro?.close()
  await mail?.close()
})

/** Replaces the browser's push service, which tests can't use. */
function mockPushManager(subscriptionData: object) {
  // The key is kept in `localStorage` because tabs of one origin share it and it survives a
  // reload, as a real subscription does. Without a stored key the browser counts as not
  // subscribed.
  const KEY = 'subscribed with'
  const subscription = () => {
    const key = localStorage.getItem(KEY)
    if (!key) return null
    // A real subscription exposes its server key as an `ArrayBuffer`, so the stored list of
    // numbers is turned back into one.
    const { buffer } = Uint8Array.from(JSON.parse(key) as number[])
    return { ...subscriptionData, options: { applicationServerKey: buffer }, toJSON: () => subscriptionData }
  }
  // The methods are replaced on the prototype, so they apply to whichever registration the page
  // asks.
  Object.assign(PushManager.prototype, {
    getSubscription: async () => subscription(),
    async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
      localStorage.setItem(KEY, JSON.stringify([...applicationServerKey]))
      return subscription()
    },
  })
}

/**
 * Returns a function that delivers pushes to the notification worker until the notification is visible. Chromium loses
 * a notification if all notifications are requested while it appears.
 */
async function pushDeliverer(context: BrowserContext, page: Page) {
  const devTools = await context.newCDPSession(page)
  // The listener is added before the domain is enabled, since enabling it makes the browser report
  // registrations that already exist. An update with an empty list is skipped, and the promise
  // stays open until one names a registration.
  const registered = new Promise<string>((resolve) => {
    devTools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      if (registrations[0]) resolve(registrations[0].registrationId)
    })
  })
  await devTools.send('ServiceWorker.enable')
  const registrationId = await registered
  const { origin } = new URL(tavro.url)
  // The returned function repeats the whole block until it passes, so a worker may get the same
  // push several times. Pushes are delivered in the order given, and `notice` needs to match just
  // one of the visible notifications.
  return (notice: JsonObject, ...pushes: string[]) =>
    expect(async () => {
      for (const data of pushes)
        await devTools.send('ServiceWorker.deliverPushMessage', { origin, registrationId, data })
      // The pause lets the notification appear before the next line requests the list.
      await page.waitForTimeout(200)
      expect(await shownNotifications(page)).toContainEqual(expect.objectContaining(notice))
    }).toPass()
}

function shownNotifications(page: Page) {
  return page.evaluate(async () => {
    const [registration] = await navigator.serviceWorker.getRegistrations()
    // Notification objects can't leave the page, so the fields that tests compare are copied into
    // plain objects.
    return (await registration!.getNotifications()).map(({ title, body, data }) => ({ title, body, data }))
  })
}

/** Runs in the page. Returns the settings that the page stores for the notification worker. */
async function readWorkerSettings() {
  const name = (await caches.keys()).find((name) => name.includes('push'))
  const cache = await caches.open(name!)
  const entries = await cache.matchAll()
  return Promise.all(entries.map((entry) => entry.text()))
}

/** Runs in the notification worker. Clicks the notification for a message. */
async function clickMailNotification() {
  const { registration } = self as unknown as { registration: ServiceWorkerRegistration }
  // A notification with a message ID in its data is one that shows details, so a test has to turn
  // details on first.
  const notification = (await registration.getNotifications()).find(({ data }) => data?.id)
  // A script can't produce a real click on a notification, so a plain event gets the two members
  // that a handler needs. `waitUntil` ignores its promise here, which means that the caller must
  // wait for the effect in the page.
  self.dispatchEvent(Object.assign(new Event('notificationclick'), { notification, waitUntil: () => {} }))
}

/** Runs in the notification worker. Clicks the notification that isn't about a mailbox, and returns the opened URL. */
async function clickGeneralNotification() {
  const { registration, clients } = self as unknown as { registration: ServiceWorkerRegistration; clients: object }
  const notification = (await registration.getNotifications()).find(({ title }) => title === 'Tavro')
  return new Promise<string>((resolve) => {
    // Browsers let a worker open a window only after a real user action. The replacement must be
    // in place before the event is dispatched, and it passes the URL on instead of opening it.
    Object.assign(clients, { openWindow: async (url: string) => resolve(url) })
    self.dispatchEvent(Object.assign(new Event('notificationclick'), { notification, waitUntil: () => {} }))
  })
}

async function openSettings(page: Page) {
  await page.getByRole('button', { name: 'Notifications' }).click()
  const dialog = page.getByRole('dialog', { name: 'Notifications' })
  await dialog.getByRole('button', { name: 'Delivery settings' }).click()
  return dialog
}

/**
 * The notification for mail when details are off: it names neither the sender nor the subject.
 */
const WITHOUT_DETAILS = { title: 'New mail in Tavro', data: expect.objectContaining({ kind: 'inbox' }) }
const ON = 'Alerts while Tavro is closed are on for this browser.'

async function turnOn(page: Page): Promise<void> {
  const dialog = await openSettings(page)
  await dialog.getByRole('button', { name: 'Turn notifications on' }).click()
  await dialog.getByRole('checkbox', { name: 'Alerts while Tavro is closed' }).check()
  // The text appears once the subscription has been set up, so callers can deliver mail right
  // after this.
  await expect(dialog.getByText(ON)).toBeVisible()
}

/**
 * The settings dialog is still open when this returns. Callers either go on using it or close it
 * with Escape.
 */
async function openWithAlerts(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.goto(tavro.url)
  await signIn(page, anna)
  await turnOn(page)
  return page
}

function subscriptionRequests(change: 'create' | 'destroy') {
  // Filters the calls that the mail server has recorded, so the result shows what really reached
  // it and not what the page claims.
  return mail.seen.filter(({ at, args }) => at === 'PushSubscription/set' && args?.[change])
}

test('shows notifications of new mail while Tavro is closed, until the push subscription expires', async ({
  context,
}) => {
  const page = await context.newPage()
  await page.goto(tavro.url)
  await signIn(page, anna)
  const other = await context.newPage()
  await other.goto(tavro.url)
  // The second tab opens its settings before the first one turns alerts on, so it has to pick up
  // the change while it is open.
  const otherDialog = await openSettings(other)
  await turnOn(page)
  await expect(otherDialog.getByText(ON)).toBeVisible()
  // Both tabs have changed, but the browser was subscribed only once.
  expect(subscriptionRequests('create')).toHaveLength(1)
  await other.close()

  // Another page of this origin that isn't the app.
  await page.goto(`${tavro.url}offline.html`)
  const push = await pushDeliverer(context, page)
  const deliverAndPush = async (number: number, notice: JsonObject) => {
    const { length } = service.received
    // The clock moves past the two-second gap before each delivery. Otherwise the server would
    // hold the push back and the poll below would have to wait for it.
    clockOffset += 2000
    mail.deliver(anna, messageSource(number, 'A surprise'))
    await expect.poll(() => service.received.length).toBe(length + 1)
    await push(notice, JSON.stringify(service.received.at(-1)!.payload))
  }
  await deliverAndPush(1, { ...WITHOUT_DETAILS, body: 'You have new mail.' })
  // A push that can't be parsed still leads to a notification, a general one that opens the start
  // page when clicked.
  await push({ title: 'Tavro' }, 'nonsense')
  expect(await context.serviceWorkers()[0]!.evaluate(clickGeneralNotification)).toBe(tavro.url)

  await page.goto(tavro.url)
  await (await openSettings(page)).getByRole('checkbox', { name: 'Show notification details' }).check()
  // The page stores the settings with a delay, so wait before leaving it.
  await expect.poll(() => page.evaluate(readWorkerSettings)).toEqual([expect.stringContaining('"previews":true')])
  await page.goto(`${tavro.url}offline.html`)
  // Both messages have the subject "A surprise". With the first one gone, the notification and the
  // heading further down can only belong to the second.
  mail.account(anna).messages.remove(mail.account(anna).messages.inOrder()[0]!)
  await deliverAndPush(2, { title: 'Cy', body: 'A surprise' })

  await page.goto(tavro.url)
  // The app has to be running before the click, because the open page is expected to show the
  // message.
  await expect(page.getByRole('button', { name: 'Notifications' })).toBeVisible()
  await context.serviceWorkers()[0]!.evaluate(clickMailNotification)
  await expect(page.getByRole('heading', { name: 'A surprise' })).toBeVisible()

  // Push services answer 410 when a subscription no longer exists. The fake service still records
  // the rejected push, so the count goes from 2 to 3.
  service.status = 410
  clockOffset += 2000
  mail.deliver(anna, messageSource(3))
  await expect.poll(() => service.received.length).toBe(3)
  await expect((await openSettings(page)).getByRole('alert')).toContainText('have stopped working in this browser')
})

test('shows no notification of new mail in the open mailbox', async ({ context }) => {
  const page = await openWithAlerts(context)
  const push = await pushDeliverer(context, page)
  mail.deliver(anna, messageSource(1))
  await expect.poll(() => service.received.length).toBe(1)
  const payload = service.received[0]!.payload as PushPayload
  const other = { ...payload, scope: '0'.repeat(64) }
  // The payload for the open mailbox goes first. Once the notification for the other scope is
  // visible, the worker has had the chance to show both, so a single entry in the list proves that
  // the first was suppressed.
  await push(WITHOUT_DETAILS, JSON.stringify(payload), JSON.stringify(other))
  expect(await shownNotifications(page)).toMatchObject([{ data: { scope: other.scope } }])
})

test("does not show a user's mail in notifications for the previous user", async ({ context }) => {
  const page = await openWithAlerts(context)
  await page.getByRole('checkbox', { name: 'Show notification details' }).check()
  // Dropping the cookies ends the session without the sign-out code, so Anna's subscription and
  // her choice to show details stay in the browser when Ben signs in.
  await context.clearCookies()
  await page.reload()
  await signIn(page, ben)
  const push = await pushDeliverer(context, page)
  mail.deliver(anna, messageSource(1))
  mail.deliver(ben, messageSource(2, 'A secret'))
  await expect.poll(() => service.received.length).toBe(1)
  // As if both pushes came from servers that use the same account ids.
  const payload = { ...(service.received[0]!.payload as PushPayload), accountId: mail.account(ben).id }
  // Details are on and Ben has a message called "A secret", yet the notification for Anna's
  // subscription must stay general.
  await push(WITHOUT_DETAILS, JSON.stringify(payload))
})

test('explains that the server cannot be reached, and reloads when it can', async ({ page }) => {
  await page.goto(tavro.url)
  // The page shown without a server comes from the service worker, so the worker must control this
  // page before the server stops.
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await tavro.close()
  const port = Number(new URL(tavro.url).port)
  const heading = page.getByRole('heading', { name: 'Tavro cannot be reached' })
  await page.reload()
  await expect(heading).toBeVisible()
  // A width above 0 means that the picture was loaded and decoded, although the server is down.
  expect(await page.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0)
  // Takes over the port and answers like a reverse proxy whose backend is down. The browser then
  // gets a reply, but it must lead to the same page as no connection at all.
  const proxy = createServer((_, response) => response.writeHead(502).end('Bad Gateway')).listen(port, '127.0.0.1')
  await once(proxy, 'listening')
  await page.reload()
  await expect(heading).toBeVisible()
  // `close` waits for open connections, and the browser keeps some alive. They have to go first so
  // that the port is free for the next server.
  proxy.closeAllConnections()
  await new Promise((resolve) => proxy.close(resolve))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { port })
  // The test doesn't reload here. The page has to notice the server by itself, hence the long
  // timeout.
  await expect(page.getByLabel('Password')).toBeVisible({ timeout: 20_000 })
})

test('signing out ends all notifications', async ({ context }) => {
  const page = await openWithAlerts(context)
  await page.keyboard.press('Escape')
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await expect(page.getByLabel('Password')).toBeVisible()
  expect(subscriptionRequests('destroy')).toHaveLength(1)
  // Opening a cache that doesn't exist creates an empty one, so the count is 0 whether the page
  // deleted the cache or just its entries.
  const storedCount = await page.evaluate(async () => (await (await caches.open('tavro-push-prefs-%2F')).keys()).length)
  expect(storedCount).toBe(0)
})
