/** Phones take the company with this id for one of another office, which has no devices. */
export const companyWithoutDevices = 19
