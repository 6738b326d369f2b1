/** Four soft glows in the accent's colours behind everything. */
export function AppBackdrop() {
  return (
    <div className="backdrop" aria-hidden="true">
      <i />
      <i />
      <i />
      <i />
    </div>
  )
}
