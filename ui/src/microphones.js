/** The reply of `mic_devices` as the rows of a choice. The first one follows the system, whichever device that names. */
export function microphoneRows({ devices, picked }) {
  const usual = devices.find((device) => device.default);
  const chosen = !picked || picked === usual?.id ? '' : picked;
  return [
    usual ? { value: '', name: usual.name, note: 'из системы' } : { value: '', name: 'Как в системе' },
    ...devices.filter((device) => device !== usual).map(({ id, name }) => ({ value: id, name })),
  ].map((row) => ({ ...row, chosen: row.value === chosen }));
}
