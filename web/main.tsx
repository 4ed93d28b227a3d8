import type { ComponentType, ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { prefetchFirstRequests } from './api/prefetch.ts'
import type { MailSource } from './api/source.ts'
import { AppRoot } from './app/AppRoot.tsx'
import { Connections } from './app/connections.ts'
import { ViewErrorBoundary } from './app/ViewErrorBoundary.tsx'
import { startCrashDetection } from './lib/crash-detection.ts'
import { isDesktopShell } from './lib/desktop-shell.ts'
import { ensureNotificationWorker } from './lib/notification-target.ts'
import { urlParameter, isSecurePage } from './lib/page-url.ts'
import { enableBackdropClose } from './ui/backdrop-close.ts'
import { supportPageTranslation } from './ui/page-translation.ts'
import { lazyComponent } from './ui/LazyComponent.tsx'
import { enablePressFocus } from './ui/press-focus.ts'
import { takeSectionFromUrl } from './workspace/taken-section.ts'

/** What the address can ask for in place of the mail: the page in other looks, over samples. The first one counts. */
const REVIEWS = {
  concept: review(() => import('./studies/ConceptStudy.tsx'), 'Opening new directions...'),
  'theme-lab': review(() => import('./studies/ThemeLab.tsx'), 'Opening theme studies…'),
  'brand-study': review(() => import('./studies/BrandStudy.tsx'), 'Opening brand study…'),
}

const root = document.getElementById('root')!
/** An old browser is told already that it is one. */
const isTooOld = root.hasChildNodes()

enableBackdropClose()
if (isDesktopShell())
  import('./shell/window-frame.ts').then(({ installDesktopWindowFrame }) => installDesktopWindowFrame())
enablePressFocus()
supportPageTranslation()
startCrashDetection()
takeSectionFromUrl()
const [Review] = Object.entries(REVIEWS).flatMap(([name, screen]) => (urlParameter(name) === null ? [] : [screen]))
if (Review) show(<Review />)
// Nobody can sign in over an open network; there is mail to look at all the same.
else if (isSecurePage()) {
  const wasSignedIn = isTooOld || prefetchFirstRequests()
  showMail()
  // What fails here is asked for again when it is shown.
  if (!wasSignedIn) import('./app/ConnectionDialog.tsx').catch(() => {})
} else {
  import('./mail/sample/sample-source.ts').then(({ createSampleSource }) => showMail(createSampleSource()))
}
// It also has the page that is shown while Tavro cannot be reached. Nothing on this page waits for it.
window.addEventListener('load', () => ensureNotificationWorker().catch(() => {}))

function review(load: () => Promise<{ default: ComponentType }>, waiting: string): ComponentType {
  return lazyComponent(() => load().then((part) => part.default), waiting, { noPreload: true })
}

function showMail(sample?: MailSource): void {
  if (isTooOld) return
  const connections = new Connections()
  // Whose mail it is comes while the page is drawn for the first time.
  connections.start()
  show(<AppRoot connections={connections} sample={sample} />)
}

function show(page: ReactNode): void {
  if (isTooOld) return
  createRoot(root).render(<ViewErrorBoundary>{page}</ViewErrorBoundary>)
}
