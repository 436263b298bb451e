"""The electronics editor: EAGLE drawings, and the commands that change them."""
