import { createRoot } from 'react-dom/client'
import { AppRoot } from './app/AppRoot.tsx'
import { ViewErrorBoundary } from './app/ViewErrorBoundary.tsx'
import { takeSectionFromUrl } from './mail/taken-section.ts'
import { enableBackdropClose } from './ui/backdrop-close.ts'

enableBackdropClose()
takeSectionFromUrl()
createRoot(document.getElementById('root')!).render(
  <ViewErrorBoundary>
    <AppRoot />
  </ViewErrorBoundary>,
)
