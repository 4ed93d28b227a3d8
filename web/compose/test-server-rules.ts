import { commands } from 'vitest/browser'
import type { ComposerAttachment } from './composer-draft.ts'

declare module 'vitest/browser' {
  interface BrowserCommands {
    draftHtml(html: string, files?: ComposerAttachment[]): Promise<string>
  }
}

/** For tests: whether the server stores this body unchanged, except for how its tags are written. */
export async function isStoredUnchanged(html: string, files: ComposerAttachment[] = []): Promise<boolean> {
  const holder = (content: string) => {
    const { body } = new DOMParser().parseFromString(content, 'text/html')
    return body
  }
  return holder(html).isEqualNode(holder(await commands.draftHtml(html, files)))
}
