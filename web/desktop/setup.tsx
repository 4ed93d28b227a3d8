/*
 * Installs the desktop window frame, then renders the setup page into `root`.
 */
import { createRoot } from 'react-dom/client'
import { installDesktopWindowFrame } from '../shell/window-frame.ts'
import { SetupPage } from './SetupPage.tsx'

installDesktopWindowFrame()
createRoot(document.getElementById('root')!).render(<SetupPage />)
