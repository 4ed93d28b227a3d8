import './first-requests.ts'
import type { ComponentType, ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import type { MailSource } from './api/source.ts'
import { AppRoot } from './app/AppRoot.tsx'
import { Connections } from './app/connections.ts'
import { ViewErrorBoundary } from './app/ViewErrorBoundary.tsx'
import { startCrashDetection } from './lib/crash-detection.ts'
import { isDesktopShell } from './lib/desktop-shell.ts'
import { ensureNotificationWorker } from './lib/notification-target.ts'
import { isSecurePage, urlParameter } from './lib/page-url.ts'
import { lazyComponent } from './ui/LazyComponent.tsx'
import { preparePage } from './ui/page/prepare-page.ts'
import { takeSectionFromUrl } from './workspace/taken-section.ts'

/**
 * Design studies that URL parameters open instead of the mail. They show sample data in different styles. The first
 * matching parameter is used.
 */
const STUDIES = {
  concept: lazyStudy(() => import('./studies/ConceptStudy.tsx'), 'Opening new directions...'),
  'theme-lab': lazyStudy(() => import('./studies/ThemeLab.tsx'), 'Opening theme studies…'),
  'brand-study': lazyStudy(() => import('./studies/BrandStudy.tsx'), 'Opening brand study…'),
}

const SESSION_WAIT_MS = 150

const root = document.getElementById('root')!
/** `old-browser.js` has already shown its message. */
const isTooOld = root.hasChildNodes()

preparePage()
if (isDesktopShell())
  import('./shell/window-frame.ts').then(({ installDesktopWindowFrame }) => installDesktopWindowFrame())
startCrashDetection()
takeSectionFromUrl()
const [Study] = Object.entries(STUDIES).flatMap(([name, component]) => (urlParameter(name) === null ? [] : [component]))
if (Study) render(<Study />)
// Signing in over plain http would be insecure, so this shows the sample mailbox.
else if (isSecurePage()) showMail()
else import('./mail/sample/sample-source.ts').then(({ createSampleSource }) => showMail(createSampleSource()))
// The service worker also serves the offline page. Nothing on this page waits for it.
window.addEventListener('load', () => ensureNotificationWorker().catch(() => {}))

function lazyStudy(load: () => Promise<{ default: ComponentType }>, loadingText: string): ComponentType {
  return lazyComponent(() => load().then((module) => module.default), loadingText, { noPreload: true })
}

function showMail(sample?: MailSource): void {
  if (isTooOld) return
  const connections = new Connections()
  connections.start()
  whenStarted(connections).then(() => render(<AppRoot connections={connections} sample={sample} />))
}

/** Waits a moment for the session. Showing first that the page is opening would only delay the mail. */
function whenStarted(connections: Connections): Promise<void> {
  return new Promise((resolve) => {
    const stop = connections.subscribe(() => {
      if (connections.state.starting) return
      stop()
      resolve()
    })
    setTimeout(resolve, SESSION_WAIT_MS)
  })
}

function render(page: ReactNode): void {
  if (isTooOld) return
  createRoot(root).render(<ViewErrorBoundary>{page}</ViewErrorBoundary>)
}
