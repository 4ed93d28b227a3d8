/*
 * Checks that archiving, deleting and sending work in a Dovecot mailbox that starts without
 * folders for them. The test acts through the page and then reads the folders on the server to see
 * where each message went.
 */
import { expect } from '@playwright/test'
import { startDovecot, testsDovecot } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { messageSource, signIn, test } from './page.ts'
import { startSmtpListener } from './smtp.ts'
import { startTavro, testProvider } from './tavro.ts'

const ADA = 'ada@tavro.test'

test('archives, deletes and sends mail in a new mailbox that has only an Inbox', async ({ page }) => {
  test.skip(!testsDovecot, 'Dovecot is missing (tools/install-dovecot.sh).')
  const provider = await startDovecot({ hasOnlyInbox: true })
  const smtp = await startSmtpListener()
  const tavro = await startTavro([testProvider(provider.imapPort, smtp.port)])
  // A second IMAP connection fills the Inbox, independently of Tavro.
  const otherClient = await ImapClient.connect(provider.imapPort, ADA, 'any')
  // Reads the subjects from the raw messages. The `m` flag lets `^` match at each line, and the
  // capture ends before the CR of the CRLF.
  const subjects = async (folder: string) =>
    (await provider.messagesIn(ADA, folder)).map(({ source }) => /^Subject: (.*)\r/m.exec(String(source))?.[1])
  try {
    await otherClient.append(
      'INBOX',
      [1, 2].map((number) => ({ source: Buffer.from(messageSource(number)) })),
    )
    await page.goto(tavro.url)
    await signIn(page, ADA)
    const row = (subject: string) => page.locator('.message-row').filter({ hasText: subject })
    await row('Letter 1').click()
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await page.getByRole('toolbar').getByRole('button', { name: 'Archive' }).first().click()
    await expect(row('Letter 1')).toBeHidden()
    // The row may vanish before the server has moved the message, so the folder is polled.
    await expect.poll(() => subjects('Archive')).toEqual(['Letter 1'])
    await row('Letter 2').click()
    await page.getByRole('toolbar').getByRole('button', { name: 'Move to Trash' }).first().click()
    await expect.poll(() => subjects('Trash')).toEqual(['Letter 2'])

    await button('Compose new message').click()
    await page.getByLabel('Recipient').fill('ben@pond.example')
    await page.getByLabel('Subject').fill('Hello')
    await page.getByLabel('Message body').fill('Dear Ben')
    await button('Send').click()
    await expect.poll(() => subjects('Sent')).toEqual(['Hello'])
    // A copy in Sent doesn't prove that the message went out, so the SMTP side is checked too.
    expect(smtp.received).toHaveLength(1)
  } finally {
    // Runs after a failed step as well, and closes the clients before the servers they use.
    await otherClient.close()
    await tavro.close()
    await smtp.close()
    await provider.close()
  }
})
