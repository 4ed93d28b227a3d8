import './brand-lockup.css'

export function BrandLockup() {
  return (
    <div role="img" aria-label="Tavro by Corvane Works" className="brand-lockup">
      <strong>Tavro</strong>
      <small>by Corvane Works</small>
      <img src="./brand/tavro-mark.svg" alt="" width={38} height={35} />
    </div>
  )
}
