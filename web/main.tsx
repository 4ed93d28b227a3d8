import { createRoot } from 'react-dom/client'
import type { MailSource } from './api/source.ts'
import { AppRoot } from './app/AppRoot.tsx'
import { ViewErrorBoundary } from './app/ViewErrorBoundary.tsx'
import { ensureNotificationWorker } from './lib/notification-target.ts'
import { isSecurePage } from './lib/page-address.ts'
import { enableBackdropClose } from './ui/backdrop-close.ts'
import { enablePressFocus } from './ui/press-focus.ts'
import { takeSectionFromUrl } from './workspace/taken-section.ts'

enableBackdropClose()
enablePressFocus()
takeSectionFromUrl()
// Nobody can sign in over an open network; there is mail to look at all the same.
if (isSecurePage()) show()
else import('./mail/sample/sample-source.ts').then(({ createSampleSource }) => show(createSampleSource()))
// It also has the page that is shown while Tavro cannot be reached. Nothing on this page waits for it.
window.addEventListener('load', () => ensureNotificationWorker().catch(() => {}))

function show(sample?: MailSource): void {
  createRoot(document.getElementById('root')!).render(
    <ViewErrorBoundary>
      <AppRoot sample={sample} />
    </ViewErrorBoundary>,
  )
}
