import type { Locator, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startGreatMailServer } from './mail-server.ts'
import { openFolder, openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 9
const ANSWER_TIME = 500

/** How soon the page shows what its user does, while the mail server takes its time. */
export async function shownAtOnce(): Promise<Measurement[]> {
  await buildPage()
  const { page, close } = await openInbox(await startGreatMailServer({ messages: 2000 }))
  const rows = page.locator('.message-row')
  await rows.nth(49).waitFor()
  await page.route(/api\/(mail-flags|mail-memberships|messages|mailboxes)/, async (route) => {
    await new Promise((answer) => setTimeout(answer, ANSWER_TIME))
    await route.continue()
  })

  const stars: number[] = []
  const moved: number[] = []
  const back: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const star = rows.nth(run + 10).getByRole('button', { name: /^Star message/ })
    stars.push(await timeToShow(page, star))
    await rows.nth(run).click({ button: 'right' })
    moved.push(await timeToShow(page, page.getByRole('menuitem', { name: 'Move to Trash' })))
  }
  for (let run = 0; run < RUNS; run++) {
    await openFolder(page, 'Junk Mail')
    await page.waitForTimeout(100)
    back.push(await timeToShow(page, page.locator('.nav-row').getByRole('button', { name: 'Inbox' }).first()))
  }
  await close()
  const late = `although the mail server answers after ${ANSWER_TIME} ms`
  return [
    { name: `a star shown, over 20 ms, ${late}`, ratio: median(stars) / 20, most: 1 },
    { name: `a message moved, over 20 ms, ${late}`, ratio: median(moved) / 20, most: 1 },
    { name: `the rows of a folder that was seen before, over 30 ms, ${late}`, ratio: median(back) / 30, most: 1 },
  ]
}

/** From the press of a button until the list shows something else. */
async function timeToShow(page: Page, button: Locator): Promise<number> {
  await button.hover()
  const shown = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let pressed = 0
        const list = document.querySelector('.mail-list')!
        const content = () => [...list.querySelectorAll('.message-row, .starred')].length
        let before = 0
        const changed = new MutationObserver(() => {
          if (!pressed || content() === before || !list.querySelector('.message-row')) return
          changed.disconnect()
          resolve(performance.now() - pressed)
        })
        changed.observe(list, { childList: true, subtree: true, attributes: true })
        const press = () => {
          before = content()
          pressed = performance.now()
        }
        document.addEventListener('click', press, { capture: true, once: true })
      }),
  )
  await button.click()
  return shown
}
