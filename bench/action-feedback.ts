/*
 * Clicks on stars, a menu item and a folder while requests to the API are held back, to see how
 * soon the message list reacts. Stars and moves take turns in one loop, and the returns to the
 * Inbox follow in a second one. Both loops time their clicks with timeToShow, which reads the
 * clock inside the page, so that the delay of the automation doesn't count.
 */
import type { Locator, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { openFolder, openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 9
const RESPONSE_TIME_MS = 500

/** Measures how soon the page shows the result of an action when the mail server is slow. */
export async function actionFeedback(): Promise<Measurement[]> {
  await buildPage()
  const { page, close } = await openInbox(await startLargeMailServer({ messages: 2000 }))
  const rows = page.locator('.message-row')
  // Row 49 exists once 50 rows are shown, which is more than the highest index used below, 18.
  await rows.nth(49).waitFor()
  await page.route(/api\/(mail-flags|mail-memberships|messages|mailboxes)/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, RESPONSE_TIME_MS))
    await route.continue()
  })

  const stars: number[] = []
  const moves: number[] = []
  const returns: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const star = rows.nth(run + 10).getByRole('button', { name: /^Star message/ })
    stars.push(await timeToShow(page, star))
    await rows.nth(run).click({ button: 'right' })
    moves.push(await timeToShow(page, page.getByRole('menuitem', { name: 'Move to Trash' })))
  }
  for (let run = 0; run < RUNS; run++) {
    await openFolder(page, 'Junk Mail')
    await page.waitForTimeout(100)
    returns.push(await timeToShow(page, page.locator('.nav-row').getByRole('button', { name: 'Inbox' }).first()))
  }
  await close()
  const condition = `while requests take ${RESPONSE_TIME_MS} ms`
  return [
    { name: `time to show a star, relative to 20 ms, ${condition}`, ratio: median(stars) / 20, limit: 1 },
    {
      name: `time to show that a message was moved, relative to 20 ms, ${condition}`,
      ratio: median(moves) / 20,
      limit: 1,
    },
    {
      name: `time to show a folder that was open before, relative to 30 ms, ${condition}`,
      ratio: median(returns) / 30,
      limit: 1,
    },
  ]
}

/** Clicks a button, and returns the time until the list changes. */
async function timeToShow(page: Page, button: Locator): Promise<number> {
  await button.hover()
  // Not awaited before the click, since the promise resolves only after it. Hovering comes first,
  // so that its effects on the list aren't timed.
  const duration = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let pressed = 0
        const list = document.querySelector('.mail-list')!
        const content = () => [...list.querySelectorAll('.message-row, .starred')].length
        let before = 0
        const changed = new MutationObserver(() => {
          // Skips changes before the click, those that keep the count of rows and stars, and an
          // empty list, such as that of a folder still loading.
          if (!pressed || content() === before || !list.querySelector('.message-row')) return
          changed.disconnect()
          resolve(performance.now() - pressed)
        })
        changed.observe(list, { childList: true, subtree: true, attributes: true })
        // The capturing listener on the document runs before any handler on the button, so this
        // counts the list as it was before the action.
        const press = () => {
          before = content()
          pressed = performance.now()
        }
        document.addEventListener('click', press, { capture: true, once: true })
      }),
  )
  await button.click()
  return duration
}
