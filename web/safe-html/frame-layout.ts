import { attachFrameNavigation, closest, consume } from './frame-navigation.ts'
import { type MailtoFields, parseMailtoUrl } from './mailto.ts'
import { prepareMessageTables } from './message-tables.ts'

export interface FailedImages {
  count: number
  hosts: { host: string; count: number }[]
}

/** What the view around a message frame tells it, and hears from it. */
interface FrameView {
  /** Whether wide content is made to fit the pane; read at every measurement. */
  fits(): boolean
  onWide(wide: boolean): void
  onFailedImages(failed: FailedImages): void
  onMailLink(fields: MailtoFields): void
  onContextMenu(event: MouseEvent, frame: HTMLIFrameElement): void
}

export interface FrameLayout {
  /** Measures again when the pane or the fit has changed. */
  resize(): void
  dispose(): void
}

const MOST_CORRECTIONS = 3

/** Sizes a loaded message frame to its content, and keeps doing so until it is disposed of. */
export function handleFrameLoad(frame: HTMLIFrameElement, view: FrameView): FrameLayout | null {
  const body = frame.contentDocument?.body
  const shell = frame.parentElement
  const pane = frame.closest<HTMLElement>('.live-body')
  if (!body || !shell || !pane) return null

  const { tables, measure } = prepareMessageTables(body)
  const watched = [body, ...tables]
  let paneWidth = -1
  let fit = false
  let sizes = new Map<Element, { width: number; height: number }>()

  const resize = (force = false) => {
    // A hidden pane has no width; the message keeps its size until it shows again.
    const width = pane.clientWidth
    if (!width || (!force && width === paneWidth && view.fits() === fit)) return
    paneWidth = width
    fit = view.fits()

    // The message's own rules for narrow windows follow the frame, so a wider frame can change what was measured.
    let applied = width
    frame.style.width = `${applied}px`
    let measured = measure(width, fit)
    for (let corrections = 0; measured.width !== applied && corrections < MOST_CORRECTIONS; corrections++) {
      applied = measured.width
      frame.style.width = `${applied}px`
      measured = measure(width, fit)
    }
    for (const element of [frame, shell]) {
      element.style.width = `${measured.width}px`
      element.style.height = `${measured.height}px`
    }
    sizes = new Map(watched.map((element) => [element, sizeOf(element)]))
    view.onWide(measured.wide)
  }

  const countImages = () => {
    const failed = failedImages(body)
    // Safari keeps as much room for them as the pictures would take.
    for (const image of failed) image.style.height = 'fit-content'
    view.onFailedImages(hostsOf(failed))
    resize(true)
  }
  // Many pictures can arrive between two frames of the screen, and an observer may not resize what it watches.
  const due = new Map<() => void, number>()
  const soon = (step: () => void) => {
    cancelAnimationFrame(due.get(step) ?? 0)
    due.set(step, requestAnimationFrame(step))
  }
  const remeasure = () => resize(true)
  const observer = new ResizeObserver(() => {
    if (pane.clientWidth !== paneWidth || watched.some((element) => hasChanged(element, sizes.get(element)))) {
      soon(remeasure)
    }
  })

  const openMailLink = (event: MouseEvent) => {
    const link = closest(event.target, '[data-tavro-mailto]')
    if (!link) return
    consume(event)
    const fields = parseMailtoUrl(link.dataset.tavroMailto!)
    if (fields) view.onMailLink(fields)
  }

  const scroller = frame.closest<HTMLElement>('.reader-scroll')
  const detach = scroller && attachFrameNavigation(frame, scroller, view.onContextMenu)
  const listening = new AbortController()
  const { signal } = listening
  for (const name of ['load', 'error']) body.addEventListener(name, () => soon(countImages), { capture: true, signal })
  for (const name of ['click', 'auxclick'] as const) body.addEventListener(name, openMailLink, { signal })
  countImages()
  for (const element of [pane, ...watched]) observer.observe(element, { box: 'border-box' })

  return {
    resize,
    dispose() {
      detach?.()
      listening.abort()
      observer.disconnect()
      for (const request of due.values()) cancelAnimationFrame(request)
    },
  }
}

function sizeOf(element: HTMLElement) {
  return { width: element.offsetWidth, height: element.offsetHeight }
}

function hasChanged(element: HTMLElement, before = { width: 0, height: 0 }): boolean {
  const now = sizeOf(element)
  return Math.abs(now.width - before.width) > 1 || Math.abs(now.height - before.height) > 1
}

function failedImages(body: HTMLElement): HTMLImageElement[] {
  const images = [...body.querySelectorAll<HTMLImageElement>('img[src]:not([data-tavro-non-content-image])')]
  return images.filter((image) => image.complete && !image.naturalWidth)
}

function hostsOf(failed: HTMLImageElement[]): FailedImages {
  const hosts = Map.groupBy(failed, (image) => {
    const url = URL.parse(image.currentSrc || image.src)
    return url?.protocol === 'https:' ? url.host : 'Embedded image'
  })
  return { count: failed.length, hosts: [...hosts].map(([host, { length }]) => ({ host, count: length })) }
}
