import { expect, type Locator, type Page, test } from '@playwright/test'
import { TestClient } from '../mailserver/client.ts'
import type { SeedMessage } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { account, signIn } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const ANN = 'ann@tavro.test'
const BEN = 'ben@tavro.test'

let mail: MailServer
let tavro: Tavro
let page: Page
let rows: Locator

test.beforeEach(async ({ page: opened }) => {
  const accounts = [ANN, BEN].map((login) => ({ login, password: 'tavro', displayName: login }))
  mail = await startMailServer({
    accounts: [
      { ...accounts[0]!, messages: letters(1200) },
      { ...accounts[1]!, messages: letters(3) },
    ],
    rateLimits: false,
  })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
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

/** Each a conversation of its own, the newest first. */
function letters(count: number): SeedMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    mailboxes: ['Inbox'],
    keywords: ['$seen'],
    receivedAt: new Date(Date.now() - (index + 1) * 60_000),
    source: Buffer.from(letter(index + 1)),
  }))
}

function letter(number: number, subject = `Letter ${number}`, headers = ''): string {
  const lines = [
    'From: Cy <cy@shop.example>',
    `Subject: ${subject}`,
    `Message-ID: <${subject.replace(/\W/g, '')}@shop>`,
  ]
  return `${lines.join('\r\n')}\r\n${headers}\r\nHello\r\n`
}

async function loadRows(count: number): Promise<void> {
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded()
    expect(await rows.count()).toBeGreaterThanOrEqual(count)
  }).toPass({ intervals: [20] })
}

/** The first row that can be seen, and how far it lies from the upper edge. */
function firstRow(): Promise<{ subject?: string; offset?: number }> {
  return page.getByRole('list', { name: 'Messages' }).evaluate((list) => {
    const edge = list.getBoundingClientRect().top
    const first = [...list.querySelectorAll('.message-row')].find((row) => row.getBoundingClientRect().bottom > edge)
    return {
      subject: first?.querySelector('.row-subject')?.textContent,
      offset: first && Math.round(first.getBoundingClientRect().top - edge),
    }
  })
}

async function openMailbox(username: string): Promise<void> {
  await account(page).click()
  await page.getByRole('button', { name: username }).first().click()
  await expect(account(page)).toContainText(username)
}

test('a long list stands where it was left when another mailbox was open meanwhile', async () => {
  await account(page).click()
  await page.getByRole('button', { name: 'Add mailbox' }).click()
  await signIn(page, BEN)
  await openMailbox(ANN)

  await loadRows(301)
  await page.getByText('Letter 300', { exact: true }).evaluate((row) => row.scrollIntoView({ block: 'start' }))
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

test('every conversation is there once, whatever changed elsewhere while the list was read', async () => {
  test.slow()
  await loadRows(200)
  const elsewhere = new TestClient(mail, ANN, 'tavro')
  const { ids } = await elsewhere.call<{ ids: string[] }>('Email/query', {
    filter: { subject: 'Letter 170' },
  })
  await elsewhere.call('Email/set', { destroy: ids })
  mail.deliver(ANN, letter(0, 'Re: Letter 150', 'In-Reply-To: <Letter150@shop>\r\nReferences: <Letter150@shop>\r\n'))
  await expect(page.getByText('Re: Letter 150')).toBeAttached({ timeout: 20_000 })

  await loadRows(1199)
  const subjects = await page.locator('.row-subject').allTextContents()
  const numbers = subjects.map((subject) => Number(/\d+/.exec(subject)?.[0]))
  const expected = Array.from({ length: 1200 }, (_, index) => index + 1).filter((number) => number !== 170)
  expect(numbers.toSorted((one, other) => one - other)).toEqual(expected)
  expect(subjects[0]).toBe('Re: Letter 150')
})

test('the keyboard walks the list, opens messages and always shows where it is', async () => {
  const focused = page.locator('.message-row:focus-visible')
  await page.keyboard.press('F6')
  await page.keyboard.press('F6')
  await expect(focused).toContainText('Letter 1')
  await page.keyboard.press('Enter')
  for (let step = 0; step < 20; step++) await page.keyboard.press('j')
  await expect(page.getByRole('heading', { name: 'Letter 21', exact: true })).toBeVisible()
  await page.keyboard.press('k')
  await expect(page.getByRole('heading', { name: 'Letter 20', exact: true })).toBeVisible()

  await page.keyboard.press('F6')
  await expect(focused).toHaveCount(0)
  await page.keyboard.press('Shift+F6')
  await expect(focused).toContainText('Letter 20')
  await expect(focused).toBeInViewport({ ratio: 1 })
  expect(await focused.evaluate((row) => getComputedStyle(row).outlineStyle)).not.toBe('none')
})
