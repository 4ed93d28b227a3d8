import { defineConfig } from '@playwright/test'
import { chromiumPath } from './tools/chromium.ts'

export default defineConfig({
  testDir: 'e2e',
  testMatch: '**/*.spec.ts',
  fullyParallel: true,
  workers: 4,
  forbidOnly: process.env.CI !== undefined,
  // A busy machine may delay a browser; what fails twice is broken.
  retries: process.env.CI ? 2 : 0,
  timeout: 60_000,
  reporter: 'list',
  use: {
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath: chromiumPath(), args: ['--disable-background-networking'] },
  },
})
