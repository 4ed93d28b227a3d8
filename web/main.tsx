import { createRoot } from 'react-dom/client'
import { AppRoot } from './app/AppRoot.tsx'
import { ViewErrorBoundary } from './app/ViewErrorBoundary.tsx'
import { enableBackdropClose } from './ui/backdrop-close.ts'

enableBackdropClose()
createRoot(document.getElementById('root')!).render(
  <ViewErrorBoundary>
    <AppRoot />
  </ViewErrorBoundary>,
)
