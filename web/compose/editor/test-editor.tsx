import '../../styles/index.css'
import { cloneElement, createRef, useState } from 'react'
import { expect, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ComposerAttachment } from '../composer-draft.ts'
import { RichTextEditor, type RichTextEditorProps, type RichTextHandle } from './RichTextEditor.tsx'

/** Passes the changed HTML back to the editor, like the composer. */
export function Parent({ html, onChange, ...props }: RichTextEditorProps) {
  const [text, setText] = useState(html)
  const change = (next: string, plain: string) => {
    onChange(next, plain)
    setText(next)
  }
  return <RichTextEditor {...props} html={text} onChange={change} />
}

export async function open(html: string, props: Partial<RichTextEditorProps> = {}) {
  const handle = createRef<RichTextHandle>()
  const onChange = vi.fn<RichTextEditorProps['onChange']>()
  const editor = <Parent ref={handle} html={html} onChange={onChange} {...props} />
  const screen = await render(editor)
  const text = screen.getByRole('textbox', { name: 'Message body' })
  await expect.element(text).toBeVisible()
  return {
    ...screen,
    text,
    handle: handle.current!,
    onChange,
    button: (name: string) => screen.getByRole('button', { name, exact: true }),
    disable: () => screen.rerender(cloneElement(editor, { disabled: true })),
    /** The last change, as HTML without the margins of items and cells. */
    written: () => onChange.mock.lastCall?.[0].replace(/ style="margin: 0"|; margin: 0/g, ''),
  }
}

export function paste(target: Element, content: string, type = 'text/html', plain = ''): void {
  const clipboardData = new DataTransfer()
  if (plain) clipboardData.setData('text/plain', plain)
  clipboardData.setData(type, content)
  target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}

/** Cuts the selection and pastes it again. The real clipboard is shared with other tests. */
export function cutAndPaste(target: Element): void {
  const clipboardData = new DataTransfer()
  target.dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  paste(target, clipboardData.getData('text/html'))
}

/** Drags the selection to a line, `offset` pixels from its start. */
export function dragTo(line: Element, offset = 0): void {
  const { x, y } = line.getBoundingClientRect()
  const position = { clientX: x + offset, clientY: y + 5 }
  const options = { dataTransfer: new DataTransfer(), ...position, bubbles: true, cancelable: true }
  for (const type of ['dragstart', 'drop']) line.dispatchEvent(new DragEvent(type, options))
}

/** Starts like a GIF, but can't be decoded. */
export const gif = new Blob(['GIF89a', 'broken'], { type: 'image/gif' })
export const picture = (cid: string): ComposerAttachment => ({
  blobId: cid,
  cid: `${cid}@tavro.invalid`,
  name: `${cid}.gif`,
  type: 'image/gif',
  size: gif.size,
})

/** Different small images that the editor can show. */
export async function visibleImages(...cids: string[]): Promise<Partial<RichTextEditorProps>> {
  const localImages = new Map<string, Blob>()
  const images = cids.map(picture)
  for (const image of images) {
    const canvas = new OffscreenCanvas(16, 16 + localImages.size)
    canvas.getContext('2d')
    // Small PNG files that are pasted are taken for icons.
    const blob = await canvas.convertToBlob({ type: 'image/jpeg' })
    localImages.set(image.cid!, blob)
    Object.assign(image, { type: blob.type, size: blob.size })
  }
  return { images, localImages }
}
