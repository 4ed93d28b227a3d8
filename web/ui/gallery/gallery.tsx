/**
 * The style guide: run `npx vite`, then open /ui/gallery.html?look=vector&page=mail. It shows the markup that the style
 * sheets expect, with sample mail. It isn't part of the production build.
 */
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { Controls } from './Controls.tsx'
import { ClassicFrame, Workbench } from './Frames.tsx'
import { SettingsPage } from './SettingsPage.tsx'
import { SignIn } from './SignIn.tsx'
import { parameters } from './url-parameters.ts'
import './all-styles.ts'

const PAGES: Record<string, () => ReactNode> = {
  mail: Workbench,
  empty: Workbench,
  classic: ClassicFrame,
  'sign-in': SignIn,
  settings: SettingsPage,
  controls: Controls,
}

const look = parameters.get('look') ?? 'lucent'
if (parameters.get('page') === 'classic') document.body.dataset.theme = look
else document.body.dataset.concept = look
document.body.dataset.density = parameters.get('density') ?? 'cozy'
document.body.className = parameters.get('body') ?? ''
const Page = PAGES[parameters.get('page') ?? 'mail'] ?? Workbench
createRoot(document.getElementById('root')!).render(<Page />)
