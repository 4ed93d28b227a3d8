import { defineConfig } from '@playwright/test'
import { testsCyrus } from './e2e/cyrus.ts'
import { testsDovecot } from './e2e/dovecot.ts'
import type { WorkerFixtures } from './e2e/page.ts'
import { chromiumPath } from './tools/chromium.ts'

const REAL_SERVERS = { Cyrus: testsCyrus, Dovecot: testsDovecot }
// Playwright loads this file again in its worker processes, where it sets TEST_WORKER_INDEX. The
// check keeps the warning to the main process.
for (const [name, isInstalled] of Object.entries(REAL_SERVERS))
  if (!isInstalled && process.env.TEST_WORKER_INDEX === undefined)
    console.warn(
      `SKIPPED: the tests with ${name}, which is not installed. Run tools/install-${name.toLowerCase()}.sh to install it.`,
    )

export default defineConfig<object, WorkerFixtures>({
  testDir: 'e2e',
  testMatch: '**/*.spec.ts',
  fullyParallel: true,
  workers: 4,
  forbidOnly: process.env.CI !== undefined,
  // On a busy machine, a browser sometimes responds too late.
  retries: process.env.CI ? 2 : 0,
  timeout: 60_000,
  expect: { timeout: 10_000 },
  reporter: 'list',
  projects: [
    { name: 'development' },
    ...(testsCyrus ? [{ name: 'cyrus', grep: /@cyrus/, use: { backend: 'cyrus' as const } }] : []),
    ...(testsCyrus ? [{ name: 'cyrus-imap', grep: /@dovecot/, use: { backend: 'cyrus-imap' as const } }] : []),
    ...(testsDovecot ? [{ name: 'dovecot', grep: /@dovecot/, use: { backend: 'dovecot' as const } }] : []),
  ],
  use: {
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath: chromiumPath(), args: ['--disable-background-networking'] },
  },
})
