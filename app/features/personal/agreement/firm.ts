const { VITE_FIRM, VITE_GROUP, VITE_FIRM_MAIL, VITE_FIRM_PHONE } = import.meta.env

/** Who answers for the app: settings of the build. */
export const firm = {
  name: (VITE_FIRM as string) || '海澜演艺有限公司',
  group: (VITE_GROUP as string) || '海澜文化集团',
  mail: (VITE_FIRM_MAIL as string) || 'privacy@example.com',
  phone: (VITE_FIRM_PHONE as string) || '400-000-0000',
}
