import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { draftHtml } from './server/mail/drafts/draft-html.ts'
import { chromiumPath } from './tools/chromium.ts'

const IGNORED_FILES = ['**/node_modules/**', 'web/dist/**']
/** Long enough for a busy machine. */
const TIMEOUTS = {
  testTimeout: 30_000,
  expect: { poll: { timeout: 10_000 } },
  setupFiles: ['tools/test-timeouts.ts'],
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['**/*.test.ts', '**/*.test.tsx'],
          exclude: [...IGNORED_FILES, '**/*.browser.test.*'],
          ...TIMEOUTS,
        },
      },
      {
        plugins: [react()],
        // Vite bundles these packages before the first test. If it found one later, it would reload the page during a
        // test.
        optimizeDeps: { entries: ['web/**/*.{ts,tsx}'], include: ['vitest-browser-react', 'react-dom/client'] },
        test: {
          name: 'browser',
          include: ['web/**/*.browser.test.{ts,tsx}'],
          exclude: IGNORED_FILES,
          ...TIMEOUTS,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // Lets tests of the editor check its output with the server's rules.
            commands: { draftHtml: (_, ...body: Parameters<typeof draftHtml>) => draftHtml(...body) },
            provider: playwright({ launchOptions: { executablePath: chromiumPath() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
