"""What the checks of the sources ask git."""
import subprocess
import sys

sys.dont_write_bytecode = True


def listed(*patterns):
    """The files of the project that match, also new ones. Those that git ignores, such as builds, don't count."""
    command = ["git", "ls-files", "-co", "--exclude-standard", *patterns]
    try:
        return subprocess.run(command, capture_output=True, text=True, check=True).stdout.split("\n")[:-1]
    except FileNotFoundError:
        sys.exit("This needs git: tools/setup tests installs it.")
    except subprocess.CalledProcessError as error:
        sys.exit(f"This needs a clone of the repository, and git says: {error.stderr.strip()}")
