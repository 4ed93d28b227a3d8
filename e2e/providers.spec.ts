/*
 * Drives the sign-in page for providers that users add by their email address, with a real Dovecot
 * behind it. The tests share one Dovecot and one Tavro whose name lookups are faked: every host
 * leads to this computer, and only names below firm.com have SRV records. The typed address
 * therefore decides whether the servers are found, known from a preset or missing, and entries put
 * into local storage stand for earlier use of the device. The last test follows one mailbox
 * through sign-in, export, import, adding it again and a new sign-in, so its steps depend on their
 * order.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import { type Dovecot, startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { accountButton, test } from './page.ts'
import { startTavro, type Tavro } from './tavro.ts'

test.describe('with other mail providers', () => {
  test.skip(!testsDovecot, 'Dovecot is missing (tools/install-dovecot.sh).')
  let provider: Dovecot
  // The tests below ask only for the page fixture, so Playwright doesn't start the tavro fixture
  // of page.ts, and this instance with its own settings is used.
  let tavro: Tavro

  test.beforeAll(async () => {
    provider = await startDovecot()
    const caFile = join(mkdtempSync(join(tmpdir(), 'tavro-ca-')), 'ca.pem')
    writeFileSync(caFile, provider.certificate)
    const development = { allowPrivateHosts: true, allowAnyPort: true, caFile, serverName: 'localhost' }
    tavro = await startTavro([], {
      settings: {
        mailProviders: { presets: ['gmail'], other: { enabled: true, development, personal: { localBridge: true } } },
      },
      // mail.firm.com and mail.new.com both end up at the local Dovecot, provided that the port is
      // its own.
      providerLookup: async () => [{ address: '127.0.0.1', family: 4 }],
      providerDiscovery: {
        fetchText: async () => undefined,
        async resolveSrv(name) {
          // A name such as "_imaps._tcp.firm.com" passes and gets port 993 below. One under
          // frim.org throws, like a domain without records.
          if (!name.endsWith('.firm.com')) throw new Error('ENOTFOUND')
          return [{ name: 'mail.firm.com', port: name.startsWith('_imaps') ? 993 : 465, priority: 0, weight: 0 }]
        },
      },
    })
  })
  test.afterAll(async () => {
    // Either variable is still undefined if beforeAll failed before assigning it.
    await tavro?.close()
    await provider?.close()
  })

  const providerSettings = (page: Page) => page.getByLabel('Provider settings')
  const enterAddress = async (page: Page, address: string) => {
    // Loading the page again drops what was typed before, but keeps local storage.
    await page.goto(tavro.url)
    await page.getByLabel('Mail server').selectOption('Other mail provider')
    await page.getByLabel('Email address', { exact: true }).fill(address)
  }

  test('finds the servers for an address or accepts them as typed, and keeps them when the address is corrected', async ({
    page,
  }) => {
    await enterAddress(page, 'ada@firm.com')
    await expect(page.getByLabel('App password')).toBeHidden()
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await expect(providerSettings(page)).toContainText('Found in the DNS records of firm.com.')
    await expect(page.getByLabel('Incoming mail server (IMAP)')).toHaveValue('mail.firm.com')

    // The misspelled domain has no records, so the server is typed by hand. Correcting the address
    // to firm.org afterwards must not clear that field, although the domain changes.
    await page.getByLabel('Email address', { exact: true }).fill('ada@frim.org')
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await expect(providerSettings(page)).toContainText('frim.org does not publish its mail settings.')
    await page.getByLabel('Incoming mail server (IMAP)').fill('imap.firm.org')
    await page.getByLabel('Email address', { exact: true }).fill('ada@firm.org')
    await expect(page.getByLabel('Incoming mail server (IMAP)')).toHaveValue('imap.firm.org')
    await expect(page.getByRole('button', { name: 'Connect mailbox' })).toBeDisabled()

    await page.getByLabel('Email address', { exact: true }).fill('ada@outlook.com')
    await page.getByRole('button', { name: 'Find them for me' }).click()
    await expect(providerSettings(page)).toContainText('cannot be connected here')
    // The refusal belongs to outlook.com, so another domain has to make the search available
    // again.
    await page.getByLabel('Email address', { exact: true }).fill('ada@firm.com')
    await expect(page.getByRole('button', { name: 'Find my mail settings' })).toBeEnabled()
  })

  test('an address of a known provider selects its entry, which explains the password', async ({ page }) => {
    await enterAddress(page, 'ada@gmail.com')
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await expect(page.getByLabel('Mail server')).toHaveValue('gmail')
    await expect(page.getByText('Gmail needs an app password, not your Google password')).toBeVisible()
    await enterAddress(page, 'ada@outlook.com')
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await expect(providerSettings(page)).toContainText('cannot be connected here')
  })

  test('a late result does not replace a server that was selected in the meantime', async ({ page }) => {
    const release = Promise.withResolvers<void>()
    // The request reaches the server at once, but the page gets the answer only after release is
    // resolved. That leaves time to select another server first.
    await page.route('**/api/provider-discover', async (route) => {
      const response = await route.fetch()
      await release.promise
      // Fulfilling fails if the page has already given up the request, which doesn't matter here.
      await route.fulfill({ response }).catch(() => {})
    })
    await enterAddress(page, 'ada@gmail.com')
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await page.getByLabel('Mail server').selectOption('Proton Mail (Bridge)')
    release.resolve()
    // An ignored result changes nothing that the test could wait for, so the page gets 300 ms in
    // which a late change would show.
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)))
    await expect(page.getByLabel('Mail server')).toHaveValue('bridge')
    await page.getByLabel('Mail server').selectOption('Other mail provider')
    // The abandoned search must not leave the button disabled.
    await expect(page.getByRole('button', { name: 'Find my mail settings' })).toBeEnabled()
  })

  test('finds the new servers of an address that was used with a bridge', async ({ page }) => {
    const connection = (port: number) => ({ host: '127.0.0.1', port, security: 'starttls' })
    const bridge = {
      network: 'loopback',
      imap: connection(1143),
      smtp: connection(1025),
      certificate: provider.certificate,
    }
    // Init scripts run before the scripts of the page, so the entry is there when the page first
    // reads its storage. The list holds pairs of a domain and its settings.
    await page.addInitScript(
      (list) => localStorage.setItem('tavro:other-providers', list),
      JSON.stringify([['firm.com', bridge]]),
    )
    await enterAddress(page, 'ada@firm.com')
    await expect(page.getByLabel('Bridge password')).toBeVisible()
    // The saved entry has selected the bridge. Changing to the other kind must offer a search
    // instead of reusing the loopback servers.
    await page.getByLabel('Mail server').selectOption('Other mail provider')
    await page.getByRole('button', { name: 'Find my mail settings' }).click()
    await expect(providerSettings(page)).toContainText('Found in the DNS records of firm.com.')
  })

  test('offers the last working settings, even with a different user name', async ({ page }) => {
    const message = Buffer.from('From: Cy <cy@firm.com>\r\nSubject: For ab12\r\n\r\nHello\r\n')
    await provider.addAccount({
      login: 'ab12',
      password: 'any',
      displayName: 'Ada',
      messages: [{ mailboxes: ['Inbox'], source: message, receivedAt: new Date() }],
    })
    const connection = (port: number) => ({ host: 'mail.firm.com', port })
    const saved = [['firm.com', { imap: connection(provider.imapsPort), smtp: connection(465) }]]
    await page.addInitScript((list) => {
      // The script runs again on every load. Setting the value only if it is missing keeps what
      // the page has saved since, such as the user name that the end of this test expects.
      localStorage['tavro:other-providers'] ??= list
    }, JSON.stringify(saved))
    await enterAddress(page, 'ada@firm.com')
    await expect(providerSettings(page)).toContainText('Using the settings saved on this device for firm.com.')
    const password = page.getByLabel('App password', { exact: true })
    await password.fill(WRONG_PASSWORD)
    await page.getByRole('button', { name: 'Connect mailbox' }).click()
    await expect(page.getByRole('alert')).toContainText('use an app password if your provider offers one')
    await password.fill('any')
    await page.getByLabel(/^Username/).fill('ab12')
    await page.getByRole('button', { name: 'Connect mailbox' }).click()
    await expect(accountButton(page)).toContainText('ada@firm.com')
    await expect(page.locator('.message-row')).toContainText('For ab12')

    // The mailbox can be set up on another computer.
    await accountButton(page).click()
    await page.getByText('Move your account list').click()
    // The wait starts before the click, because a download that begins earlier would be missed. It
    // is awaited two steps later, where path() also waits for the file to be complete.
    const download = page.waitForEvent('download')
    await page.getByRole('button', { name: 'Export account list' }).click()
    await page.getByLabel('Account list file').setInputFiles(await (await download).path())
    await expect(page.getByText('From mail.firm.com')).toBeVisible()
    await page.getByLabel('Server for ada@firm.com').selectOption('Other mail provider')

    // The mailbox isn't listed twice after its outgoing server was corrected, unlike one at another provider.
    const dialog = page.getByRole('dialog', { name: 'Add a mailbox' })
    // Expects the account menu to be open and leaves it open again, so that calls can follow each
    // other. The address stays the same, and only the given change tells the mailboxes apart.
    const addAgain = async (change: () => Promise<unknown>) => {
      await page.getByRole('button', { name: 'Add mailbox' }).click()
      await dialog.getByLabel('Email address', { exact: true }).fill('ada@firm.com')
      await change()
      await dialog.getByLabel('App password', { exact: true }).fill('any')
      await dialog.getByRole('button', { name: 'Connect mailbox' }).click()
      await expect(dialog).toBeHidden()
      await accountButton(page).click()
    }
    // The incoming server stays the same here, so the existing entry is replaced. The next call
    // changes it and adds a second entry.
    await addAgain(() => dialog.getByLabel('Outgoing mail port').selectOption('587 · STARTTLS'))
    await addAgain(() => dialog.getByLabel('Incoming mail server (IMAP)').fill('mail.new.com'))
    // A list of texts also checks the number and order of the matches: three mailboxes were
    // connected, but two may be listed.
    await expect(page.getByText(/^mail\.\S+ · Connected$/)).toHaveText([
      'mail.firm.com · Connected',
      'mail.new.com · Connected',
    ])

    // People who sign in again don't have to choose the provider, and press Tab between address and password.
    await page.context().clearCookies()
    // Clearing the cookies ended the session, but the settings in local storage remain.
    await page.goto(tavro.url)
    // Unlike fill, this sends a key event for each character, as a person would.
    await page.getByLabel('Email address', { exact: true }).pressSequentially('ada@firm.com')
    await page.keyboard.press('Tab')
    // The keys go to whatever has the focus, so this works only if Tab led straight to the
    // password field. The user name ab12 isn't typed either.
    await page.keyboard.type('any')
    await page.keyboard.press('Enter')
    await expect(accountButton(page)).toContainText('ada@firm.com')

    // Other users of the same provider don't get the last user name.
    await page.context().clearCookies()
    await enterAddress(page, 'ben@firm.com')
    // The servers are saved for the whole domain, but the user name belongs to one address: ben
    // gets an empty field, and ada gets ab12 back.
    await expect(page.getByLabel(/^Username/)).toHaveValue('')
    await page.getByLabel('Email address', { exact: true }).fill('ada@firm.com')
    await expect(page.getByLabel(/^Username/)).toHaveValue('ab12')
  })
})
