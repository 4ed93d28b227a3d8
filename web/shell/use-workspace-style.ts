/*
 * Keeps the workspace style in React state and mirrors it to the body, the URL and the browser's
 * storage. The initial style comes from the URL, then from storage. Each change first undoes the
 * body changes of the previous style, then applies the new one.
 */
import { useLayoutEffect, useState } from 'react'
import { readStored, writeStored } from '../lib/browser-storage.ts'
import { urlParameter } from '../lib/page-url.ts'
import { isWorkspaceStyle, type WorkspaceStyle } from '../ui/workspace-styles.ts'

const KEY = 'tavro:workspace-style'
const PARAMETER = 'workspace'

/** Returns the workspace style and its setter. A style given in the URL is stored as the user's choice. */
export function useWorkspaceStyle(): [WorkspaceStyle, (style: WorkspaceStyle) => void] {
  const [style, setStyle] = useState(initialStyle)

  useLayoutEffect(() => {
    // The classic style sets nothing on the body, and it is not written to the URL or storage.
    if (style === 'classic') return
    document.body.dataset.concept = style
    document.body.classList.add('connected-workbench')
    updateUrl(style)
    writeStored(KEY, style)
    return () => {
      delete document.body.dataset.concept
      document.body.classList.remove('connected-workbench')
    }
  }, [style])

  return [style, setStyle]
}

function initialStyle(): WorkspaceStyle {
  // A URL parameter with an unknown style still hides the stored one, so the result is "lucent".
  const style = urlParameter(PARAMETER) ?? readStored(KEY)
  return isWorkspaceStyle(style) ? style : 'lucent'
}

function updateUrl(style: WorkspaceStyle): void {
  const url = new URL(location.href)
  if (!url.searchParams.has(PARAMETER)) return
  url.searchParams.set(PARAMETER, style)
  // Replaces the entry, so that changing styles doesn't add steps to the Back button.
  history.replaceState(history.state, '', url)
}
