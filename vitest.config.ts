import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { draftHtml } from './server/mail/drafts/draft-html.ts'
import { chromiumPath } from './tools/chromium.ts'

const ignored = ['**/node_modules/**', 'web/dist/**']
/** A busy machine may take its time; what is broken fails all the same. */
const patience = {
  testTimeout: 30_000,
  expect: { poll: { timeout: 10_000 } },
  setupFiles: ['tools/test-patience.ts'],
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['**/*.test.ts', '**/*.test.tsx'],
          exclude: [...ignored, '**/*.browser.test.*'],
          ...patience,
        },
      },
      {
        plugins: [react()],
        // Found before the first test: a package met later would reload the page in the middle of one.
        optimizeDeps: { entries: ['web/**/*.{ts,tsx}'], include: ['vitest-browser-react', 'react-dom/client'] },
        test: {
          name: 'browser',
          include: ['web/**/*.browser.test.{ts,tsx}'],
          exclude: ignored,
          ...patience,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // What the editor writes is judged by the server's own rules.
            commands: { draftHtml: (_, ...body: Parameters<typeof draftHtml>) => draftHtml(...body) },
            provider: playwright({ launchOptions: { executablePath: chromiumPath() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
